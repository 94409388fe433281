/** Asks through the browser's own blocking dialogs, for when the program's own are not there. */
import type {
  DiffChoice,
  DiffConfirmRequest,
  InputOptions,
  InteractionService,
  PickOptions,
  PreviewBuffer,
  ProgressOptions,
  ProgressReporter,
} from "./interaction.ts";

function numbered(items: readonly string[]): string {
  return items.map((item, index) => `${index + 1}. ${item}`).join("\n");
}

function promptPick<Label extends string>(title: string, items: readonly Label[]): Label | undefined {
  const answer = globalThis.prompt(`${title}\n\n${numbered(items)}`)?.trim();
  if (!answer) return undefined;
  const byNumber = /^\d+$/.test(answer) ? items[Number(answer) - 1] : undefined;
  return byNumber ?? items.find((item) => item === answer);
}

class TextBuffer implements PreviewBuffer {
  #chunks: string[] = [];

  append(text: string): void {
    this.#chunks.push(text);
  }

  text(): string {
    return this.#chunks.join("");
  }

  close(): void {}

  dispose(): void {
    this.#chunks = [];
  }
}

export class PromptInteraction implements InteractionService {
  async confirm<Label extends string>(message: string, choices: readonly Label[]): Promise<Label | undefined> {
    const [only] = choices;
    if (choices.length > 1) return promptPick(message, choices);
    return only !== undefined && globalThis.confirm(message) ? only : undefined;
  }

  async pick<Label extends string>(
    items: readonly Label[],
    title = "请选择",
    { dismissal }: PickOptions<Label> = {},
  ): Promise<Label | undefined> {
    return items.length > 0 ? (promptPick(title, items) ?? dismissal) : undefined;
  }

  async pickMany<Label extends string>(
    items: readonly Label[],
    title = "请选择（可多选）",
  ): Promise<Label[] | undefined> {
    if (items.length === 0) return [];
    const answer = globalThis.prompt(`${title}\n\n${numbered(items)}\n\n输入序号，逗号分隔；直接确定 = 空选`);
    if (answer === null) return undefined;
    const numbers = answer.split(/[，,\s]+/).filter((part) => /^\d+$/.test(part));
    return [...new Set(numbers.map(Number))].map((number) => items[number - 1]).filter((item) => item !== undefined);
  }

  async input(prompt: string, value = "", placeholder = "", options: InputOptions = {}): Promise<string | undefined> {
    // This dialog can't mask what is typed, and a key must not stand on the screen.
    if (options.secret) return undefined;
    return globalThis.prompt(placeholder ? `${prompt}\n（${placeholder}）` : prompt, value) ?? undefined;
  }

  withProgress<Result>(
    _options: ProgressOptions,
    task: (progress: ProgressReporter, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    return task({ report: () => {} }, new AbortController().signal);
  }

  async diffConfirm(request: DiffConfirmRequest): Promise<DiffChoice> {
    if (request.readonly) return "reject";
    const message = `${request.label}：AI 生成结果待确认（占位界面暂不提供逐行对比，Phase 2 起用对比面板）`;
    const choice = promptPick(message, ["接受", "拒绝", "重新生成"]);
    if (choice === "接受") return "accept";
    return choice === "重新生成" ? "regenerate" : "reject";
  }

  createPreview(): PreviewBuffer {
    return new TextBuffer();
  }

  copyText(text: string): Promise<void> {
    return navigator.clipboard.writeText(text);
  }
}
