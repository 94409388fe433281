/**
 * What a part of the workbench brings along. Only the page's entry knows the parts; they reach each other through the record
 * in `panel.ts`, never directly.
 */
import type { StudioMessage, StudioState } from "../../studio/studio-protocol.ts";
import type { Markup } from "../../text/markup.ts";
import type { ViewId } from "./views.ts";

export interface Screen {
  /**
   * What the view shows now. Of a list, only the blocks whose markup changed are put into the page: whatever changes by
   * itself is a block of its own. The same record gives the same markup. Fields are drawn without their text.
   */
  draw(): Markup | readonly Markup[];
  /** After the page shows it: fields get their texts here, and drawings their size. */
  shown?(content: HTMLElement): void;
}

export type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

type MessageType = StudioMessage["type"];
export type MessageOf<Type extends MessageType> = StudioMessage extends infer Message
  ? Message extends { type: infer Types }
    ? Type extends Types
      ? Message & { type: Type }
      : never
    : never
  : never;

export interface Feature {
  readonly screens?: { readonly [View in ViewId]?: Screen };
  /** By `data-action`: what a click on the control does. Its other `data-` attributes say what it is about. */
  readonly actions?: Readonly<Record<string, (control: HTMLElement) => void>>;
  /** By `data-input`: what typing or choosing in the field does. */
  readonly inputs?: Readonly<Record<string, (field: Field) => void>>;
  /** By `data-menu`: the entries of a ⋯ menu, drawn when it opens. */
  readonly menus?: Readonly<Record<string, (toggle: HTMLElement) => Markup>>;
  /** What the host says. */
  readonly messages?: { readonly [Type in MessageType]?: (message: MessageOf<Type>) => void };
  /** A state has been taken in, and will be drawn next. `changed` holds the members that it brought. */
  stateCame?(changed: Partial<StudioState>): void;
  /** The page has just been brought up to date. */
  redrawn?(): void;
}
