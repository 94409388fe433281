/** The signs of the navigation, drawn on a grid of 24 units. */
import { html, type Markup } from "../../../text/markup.ts";
import type { ViewId } from "../views.ts";

function icon(shapes: Markup): Markup {
  return html`<svg class="nav-ico" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.7" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true" focusable="false">${shapes}</svg>`;
}

const ICONS: { readonly [View in ViewId]?: Markup } = {
  overview: icon(html`<path d="M4 11l8-7 8 7v8.5a.5.5 0 0 1-.5.5H15v-6H9v6H4.5a.5.5 0 0 1-.5-.5z" />`),
  checks: icon(
    html`<path d="M9 5H6.5A1.5 1.5 0 0 0 5 6.5v13A1.5 1.5 0 0 0 6.5 21h11a1.5 1.5 0 0 0 1.5-1.5v-13A1.5 1.5 0 0 0 17.5 5H15" /><rect x="9" y="3" width="6" height="4" rx="1" /><path d="M8.5 14l2.5 2.5 4.5-5" />`,
  ),
  outline: icon(html`<path d="M4 6h2M10 6h10M4 12h2M10 12h10M4 18h2M10 18h10" />`),
  shelf: icon(
    html`<path d="M12 6.5C10 5 7 4.5 3.5 4.5v13.5c3.5 0 6.5.5 8.5 2 2-1.5 5-2 8.5-2V4.5C17 4.5 14 5 12 6.5zM12 6.5V20" />`,
  ),
  materials: icon(
    html`<path d="M3.5 18V6.5A1.5 1.5 0 0 1 5 5h4.5l2 2.5H19A1.5 1.5 0 0 1 20.5 9v9a1.5 1.5 0 0 1-1.5 1.5H5A1.5 1.5 0 0 1 3.5 18z" />`,
  ),
  docs: icon(
    html`<path d="M14 3.5H7A1.5 1.5 0 0 0 5.5 5v14A1.5 1.5 0 0 0 7 20.5h10a1.5 1.5 0 0 0 1.5-1.5V8zM14 3.5V8h4.5M9 12.5h6M9 16h6" />`,
  ),
  data: icon(html`<path d="M4 20h16M7 16.5v-4M12 16.5v-10M17 16.5v-7" />`),
};

const MORE = icon(
  html`<rect x="4.5" y="4.5" width="6" height="6" rx="1.5" /><rect x="13.5" y="4.5" width="6" height="6" rx="1.5" /><rect x="4.5" y="13.5" width="6" height="6" rx="1.5" /><rect x="13.5" y="13.5" width="6" height="6" rx="1.5" />`,
);

/** Without a view, and for views without a sign of their own, that of "more". */
export function navIcon(view?: ViewId): Markup {
  return (view && ICONS[view]) ?? MORE;
}
