/** The buttons that every screen draws, so that a press means the same everywhere. */
import type { CommandId } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { isBusy } from "./busy.ts";

/** What the control is about, by the names that it has in `dataset`. Nothing is drawn for what is undefined. */
export type ControlData = Readonly<Record<string, string | number | undefined>>;

export interface ButtonOptions {
  primary?: boolean | undefined;
  disabled?: boolean | undefined;
  /** Shown on hover. */
  title?: string | undefined;
  /** Said instead of a label that is only a sign. */
  spokenName?: string | undefined;
  /** In place of the usual look. */
  className?: string | undefined;
  data?: ControlData | undefined;
}

export function dataAttributes(data: ControlData = {}): Markup[] {
  return Object.entries(data).flatMap(([name, value]) => {
    if (value === undefined) return [];
    const attribute = name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
    return [html` data-${attribute}="${value}"`];
  });
}

export function actionButton(label: string | Markup, action: string, options: ButtonOptions = {}): Markup {
  const { primary, disabled, title, spokenName, data } = options;
  const className = options.className ?? (primary ? "primary" : "secondary");
  return html`<button type="button" class="${className}" data-action="${action}"${dataAttributes(data)}${
    title && html` title="${title}"`
  }${spokenName && html` aria-label="${spokenName}"`}${disabled && html` disabled`}>${label}</button>`;
}

/** Starts a command. It rests while the host is still busy with an earlier press. */
export function commandButton(label: string | Markup, command: CommandId, options: ButtonOptions = {}): Markup {
  const busy = isBusy(`cmd:${command}`);
  return actionButton(busy ? html`<span class="spinner"></span>${label}` : label, "command", {
    ...options,
    disabled: options.disabled || busy,
    data: { command, ...options.data },
  });
}

/** Asks for an inspiration first. */
export function inspireButton(label: string, command: CommandId, options: ButtonOptions = {}): Markup {
  return actionButton(label, "inspire", { ...options, data: { command, ...options.data } });
}

/** Reads a ledger out of the written chapters anew. */
export function ledgerButton(
  label: string,
  ledger: "foreshadowing" | "entities" | "timeline",
  options: ButtonOptions = {},
): Markup {
  return commandButton(label, "novel.extractLedger", { ...options, data: { ledger, ...options.data } });
}
