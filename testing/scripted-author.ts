/** Answers the program's questions from a script, in order, and remembers what was asked. */
import type {
  ConfirmOptions,
  DiffChoice,
  DiffConfirmRequest,
  InputOptions,
  InteractionService,
  PreviewBuffer,
  ProgressOptions,
  ProgressReporter,
} from "../src/platform/interaction.ts";

export interface Question {
  kind: "confirm" | "pick" | "pickMany" | "input" | "diff";
  text: string;
  choices?: readonly string[];
  options?: ConfirmOptions | InputOptions;
  /** The value an input starts with. */
  value?: string;
  diff?: DiffConfirmRequest;
}

/** `undefined` dismisses the question. Labels and choices of a diff are texts; `pickMany` takes a list. */
export type Answer = string | readonly string[] | undefined;
/**
 * A function runs when its question comes up, so it can inspect the question or act, for instance
 * press cancel, before it answers.
 */
export type ScriptedAnswer = Answer | ((question: Question) => Answer | Promise<Answer>);

export class ScriptedAuthor implements InteractionService {
  readonly questions: Question[] = [];
  /** Titles and messages of the progress cards, as they appeared. */
  readonly progress: string[] = [];
  readonly previews: { label: string; text: string }[] = [];
  readonly copied: string[] = [];
  /** What the host does around each comparison. */
  onDiffOpen?: (request: DiffConfirmRequest) => Promise<void>;
  onDiffSettled?: (request: DiffConfirmRequest, choice: DiffChoice) => Promise<void>;
  /**
   * A queue: answers leave at the front and `expect` adds at the back. The rest parameter makes a
   * new array, so a caller's own list is not used up.
   */
  readonly #script: ScriptedAnswer[];
  /**
   * Cancellable cards whose tasks have not settled, oldest first.
   */
  readonly #running: AbortController[] = [];

  constructor(...script: ScriptedAnswer[]) {
    this.#script = script;
  }

  /** Answers that nobody has asked for yet: empty when the story went as told. */
  get unused(): number {
    return this.#script.length;
  }

  /** Adds answers for what comes next. */
  expect(...script: ScriptedAnswer[]): void {
    this.#script.push(...script);
  }

  /** Presses the cancel button of the newest cancellable progress card. */
  cancel(): void {
    const newest = this.#running.at(-1);
    if (!newest) throw new Error("There is nothing to cancel.");
    // This only raises the signal. The card leaves the list when its task settles, so a second
    // call before that reaches the same card.
    newest.abort();
  }

  async confirm<Label extends string>(message: string, choices: readonly Label[], options?: ConfirmOptions) {
    // With nothing to choose from, no question is recorded and no answer is used up.
    if (choices.length === 0) return undefined;
    return this.#choose({ kind: "confirm", text: message, choices, ...(options && { options }) }, choices);
  }

  async pick<Label extends string>(items: readonly Label[], title = "请选择") {
    if (items.length === 0) return undefined;
    return this.#choose({ kind: "pick", text: title, choices: items }, items);
  }

  async pickMany<Label extends string>(items: readonly Label[], title = "请选择（可多选）") {
    // An empty list means that nothing could be picked; undefined is kept for a dismissed
    // question.
    if (items.length === 0) return [];
    const answer = await this.#answer({ kind: "pickMany", text: title, choices: items });
    if (answer === undefined) return undefined;
    const wanted = typeof answer === "string" ? [answer] : answer;
    for (const label of wanted) this.#requireOffered(label, items, title);
    // The result follows the order of the items, not of the script: for items a, b, c the answer
    // [c, a] gives [a, c].
    return items.filter((item) => wanted.includes(item));
  }

  async input(prompt: string, value = "", placeholder = "", options: InputOptions = {}): Promise<string | undefined> {
    // The placeholder is recorded as the only choice, but it limits nothing: any text is accepted
    // as the answer.
    const question: Question = { kind: "input", text: prompt, value, choices: [placeholder], options };
    return this.#textAnswer(question);
  }

  async withProgress<Result>(
    options: ProgressOptions,
    task: (progress: ProgressReporter, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const controller = new AbortController();
    this.progress.push(options.title);
    if (options.cancellable) this.#running.push(controller);
    try {
      // Without `await` the `finally` block would run as soon as the task had started, and
      // `cancel` would no longer find the card.
      return await task({ report: (message) => void this.progress.push(message) }, controller.signal);
    } finally {
      // Looked up rather than popped, since overlapping tasks may end in any order.
      if (options.cancellable) this.#running.splice(this.#running.indexOf(controller), 1);
    }
  }

  async diffConfirm(request: DiffConfirmRequest): Promise<DiffChoice> {
    const offered: readonly DiffChoice[] = request.readonly ? ["reject"] : ["accept", "reject", "regenerate"];
    // A missing `canRegenerate` counts as permission; only an explicit false takes the choice
    // away. A readonly comparison offers "reject" alone.
    const choices = offered.filter((choice) => choice !== "regenerate" || request.canRegenerate !== false);
    const question: Question = { kind: "diff", text: request.label, choices, diff: request };
    // Awaited before the answer is taken, so the hook still sees the comparison undecided.
    await this.onDiffOpen?.(request);
    // Dismissing a comparison counts as rejecting it.
    const choice = (await this.#choose<DiffChoice>(question, choices)) ?? "reject";
    await this.onDiffSettled?.(request, choice);
    return choice;
  }

  createPreview(label: string): PreviewBuffer {
    const preview = { label, text: "" };
    this.previews.push(preview);
    return {
      // Writes into the object held in `previews`, so the text can still be read there after the
      // preview is closed or disposed of.
      append: (text) => {
        preview.text += text;
      },
      text: () => preview.text,
      close: () => {},
      dispose: () => {},
    };
  }

  async copyText(text: string): Promise<void> {
    this.copied.push(text);
  }

  async #choose<Label extends string>(question: Question, labels: readonly Label[]): Promise<Label | undefined> {
    const answer = await this.#textAnswer(question);
    return answer === undefined ? undefined : this.#requireOffered(answer, labels, question.text);
  }

  async #textAnswer(question: Question): Promise<string | undefined> {
    const answer = await this.#answer(question);
    // Only a list has the type "object" here; undefined passes through as a dismissal.
    if (typeof answer === "object") throw new Error(`「${question.text}」 takes one answer, not a list.`);
    return answer;
  }

  async #answer(question: Question): Promise<Answer> {
    // Recorded before the script is consulted, so even a question that nobody expected can be
    // found in `questions`.
    this.questions.push(question);
    // The length is tested, not the value taken, because undefined is itself a valid answer.
    if (this.#script.length === 0) throw new Error(`Nobody expected the question 「${question.text}」.`);
    // Taken off before a function runs, so a question asked from within that function gets the
    // following answer.
    const next = this.#script.shift();
    return typeof next === "function" ? next(question) : next;
  }

  #requireOffered<Label extends string>(answer: string, offered: readonly Label[], text: string): Label {
    // Labels must match exactly. A misspelt answer fails here with the list of offers instead of
    // reaching the program.
    const label = offered.find((item) => item === answer);
    if (label === undefined) throw new Error(`「${text}」 offers ${offered.join(" / ")}, not ${answer}.`);
    return label;
  }
}
