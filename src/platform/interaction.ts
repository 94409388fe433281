/** What the program may ask of the author, and how it shows that work is going on. */

export type NoticeLevel = "info" | "warn" | "error";

export interface ConfirmOptions {
  level?: NoticeLevel;
  /** Every question is modal; callers may say so. */
  modal?: boolean;
}

export interface PickOptions<Label> {
  /**
   * The answer of an author who backs out. A question that something else closed, such as an import that opens its book,
   * still has none.
   */
  dismissal?: Label;
}

export interface InputOptions {
  /** Masks what is typed. */
  secret?: boolean;
  /** A link shown below the field. */
  link?: { label: string; onClick: () => void };
}

export interface ProgressOptions {
  title: string;
  /** Shows a cancel button that aborts the task's signal. */
  cancellable?: boolean;
}

export interface ProgressReporter {
  report(message: string): void;
}

/** Text that is shown while it streams in. */
export interface PreviewBuffer {
  append(text: string): void;
  /** Everything appended so far. */
  text(): string;
  /** Takes the preview off the screen; the text stays. */
  close(): void;
  dispose(): void;
}

/** Asks for marks on names and numbers that appeared, vanished or changed by one character. */
export interface RiskOptions {
  /** Known names of the book. */
  names: readonly string[];
  maxTermsPerLine?: number;
  /** Number marks, unless false. */
  numbers?: boolean;
  /** The shortest known name whose near misses are sought. */
  minNameLength?: number;
}

export interface DiffConfirmRequest {
  /** Title of the comparison; also names the pending copy of the unconfirmed text. */
  label: string;
  baseline: string;
  /** What would be written. */
  modified: string;
  /** What a model wrote of it, where that is a few lines of a long document: the pending copy holds these alone. */
  written?: string;
  /** Only to look at: no choices, and never "accept". */
  readonly?: boolean;
  risk?: RiskOptions;
  /** The pending copy survives "accept", until `savePendingText` has put the text into its place. */
  holdArchiveOnAccept?: boolean;
  /** False where asking for another version would bring none: the choice isn't offered. */
  canRegenerate?: false;
}

export type DiffChoice = "accept" | "reject" | "regenerate";

/** A question that was dismissed, or dropped because too many were waiting, answers `undefined`. */
export interface InteractionService {
  confirm<Label extends string>(
    message: string,
    choices: readonly Label[],
    options?: ConfirmOptions,
  ): Promise<Label | undefined>;
  pick<Label extends string>(
    items: readonly Label[],
    title?: string,
    options?: PickOptions<Label>,
  ): Promise<Label | undefined>;
  pickMany<Label extends string>(items: readonly Label[], title?: string): Promise<Label[] | undefined>;
  input(prompt: string, value?: string, placeholder?: string, options?: InputOptions): Promise<string | undefined>;
  withProgress<Result>(
    options: ProgressOptions,
    task: (progress: ProgressReporter, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result>;
  diffConfirm(request: DiffConfirmRequest): Promise<DiffChoice>;
  createPreview(label: string): PreviewBuffer;
  copyText(text: string): Promise<void>;
}
