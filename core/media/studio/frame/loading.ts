import { html } from "../../../text/markup.ts";

/** In place of a screen whose text is still on its way. */
export const LOADING = html`<p class="loading">加载中…</p>`;
