/**
 * The ranking-scan panel's page. Messages change its record; whatever has arrived in one go is drawn once, and only what
 * changed is put in. Every click, every field and every key comes in here.
 */

import { isStitchMessage, type RankscanMessage, type RankscanRequest } from "../../market/desk/rankscan-protocol.ts";
import { researchAfter } from "../../market/desk/research-protocol.ts";
import { stitchAfter } from "../../market/desk/stitch-protocol.ts";
import { errorMessage } from "../../text/failure-text.ts";
import { html, setMarkup } from "../../text/markup.ts";
import { afterComposition, isComposing } from "../shared/composition.ts";
import { confirmButton } from "../shared/confirm-button.ts";
import { fillLists } from "../shared/growing-list.ts";
import { onHostMessage } from "../shared/page-channel.ts";
import { find, page } from "../shared/page-elements.ts";
import { redraw } from "../shared/redraw.ts";
import { ACTIONS, takeBackIdea } from "./actions.ts";
import { note, warning } from "./controls.ts";
import { desk, post, remember, shownZone, stage, storedMemory } from "./desk.ts";
import { closeButton, drawDock, drawHeader, drawTabs } from "./dock.ts";
import { choiceMade, fieldTyped, fillFields } from "./fields.ts";
import { forgetFolds, setFold, showFolds, turnFold } from "./folds.ts";
import { drawEmptyState, drawFilter, drawHotList } from "./hot-list.ts";
import { readMemory, withReportEdit } from "./page-memory.ts";
import { fillStream, keepPlace } from "./place.ts";
import { drawTeardown } from "./teardown-report.ts";
import { drawTopicZone } from "./topic-zone.ts";
import { hasFlow, isZoneUsed } from "./zones.ts";

const COPIED_MS = 1500;

// Drawing

let isDue = false;
/** What a new page gets brings nothing into view: the author finds what he left. */
let isStarting = false;
/** Scrolled to once it is drawn. */
let target: { selector: string; block: ScrollLogicalPosition } | undefined;
let drawnZone = "";
let drawnStage = 0;
let resultStage: number | undefined;

function drawSoon(): void {
  if (isDue) return;
  isDue = true;
  queueMicrotask(() => {
    isDue = false;
    draw();
    isStarting = false;
  });
}

function draw(): void {
  if (desk.info) afterComposition(page, drawOrExplain);
}

function drawOrExplain(): void {
  try {
    drawPage();
  } catch (error) {
    console.error(error);
    explainFailure(error);
  }
}

function drawFrame(): void {
  if (page.querySelector(".r-body")) return;
  setMarkup(
    page,
    html`<header class="r-top"></header>
      <nav class="r-tabs" role="tablist" aria-label="面板分区"></nav>
      <main class="r-body" tabindex="-1"></main>
      <footer class="r-dock"></footer>`,
  );
  drawnZone = "";
}

function drawPage(): void {
  drawFrame();
  if (stage() !== drawnStage) {
    drawnStage = stage();
    forgetFolds("stage-");
  }
  // What has just come is in view, though the author may be a stage further by it, or not that far yet.
  if (resultStage) setFold(`stage-${resultStage}`, true);
  resultStage = undefined;
  // Whoever comes back finds his zone, unless it has been emptied since.
  const { zone: chosen } = desk.memory;
  if (chosen && !(isStarting ? isZoneUsed(desk, chosen) : hasFlow(desk))) remember({ zone: "" });
  redraw(find(".r-top"), [drawHeader()]);
  const tabs = drawTabs();
  find(".r-tabs").hidden = tabs.length === 0;
  redraw(find(".r-tabs"), tabs);
  redraw(find(".r-dock"), drawDock(), askFirst);

  const body = find(".r-body");
  const zone = hasFlow(desk) ? shownZone() : "empty";
  keepPlace(body, () => {
    redraw(body, drawBody(zone), askFirst);
    fillLists(body);
    showFolds(body);
    fillFields(body);
    fillLive(body);
  });
  if (zone !== drawnZone) body.scrollTop = 0;
  drawnZone = zone;
  if (target) body.querySelector(target.selector)?.scrollIntoView({ block: target.block });
  target = undefined;
}

function drawBody(zone: ReturnType<typeof shownZone> | "empty") {
  const { notice } = desk.stitch;
  switch (zone) {
    case "empty":
      return [drawFilter(), html`${notice && html`<p class="r-notice" role="status">${notice}</p>`}`, drawEmptyState()];
    case "scan":
      return [drawFilter(), ...drawHotList()];
    case "tear":
      return drawTeardown();
    case "stitch":
      return drawTopicZone();
  }
}

function fillLive(body: HTMLElement): void {
  for (const phase of ["scan", "teardown"] as const) {
    const { text, progress } = desk.research[phase];
    fillStream(body, phase, text);
    const line = body.querySelector(`[data-progress="${phase}"]`);
    if (line && progress && line.textContent !== progress) line.textContent = progress;
  }
}

/** Buttons whose press would cost something ask for a second one. */
function askFirst(block: Element): void {
  for (const button of block.querySelectorAll<HTMLButtonElement>("button[data-confirm]")) {
    confirmButton(button, button.dataset.confirm ?? "", () => press(button));
  }
}

function explainFailure(error: unknown): void {
  setMarkup(
    page,
    html`<header class="r-top"><div class="r-names"><h1>${desk.info?.label ?? "扫榜拆书"}</h1></div>${closeButton()}</header>
      <section class="r-broken">
        <h2>面板这次没画出来</h2>
        ${warning(errorMessage(error))}
        ${note("上面的报错已经挡住了这一次刷新，界面停在上一版，所以按钮可能看着能用、点下去却没有反应。点下面重画一次；还不行就关掉面板重开——宿主会把全部状态重推一遍。")}
        <div class="r-buttons"><button type="button" class="primary" data-action="draw-again">重新渲染</button>
        <button type="button" class="secondary" data-request="${JSON.stringify({ type: "close" })}">关闭面板</button></div>
      </section>`,
  );
}

// The host

onHostMessage<RankscanMessage>((message) => {
  if (message.type === "init") {
    const { type: _, ...info } = message;
    desk.info = info;
    desk.memory = readMemory(storedMemory(), info.workspace, info.lastRequest);
    isStarting = true;
    drawSoon();
    return;
  }
  if (!desk.info) return;
  if (!isStarting) follow(message);
  if (isStitchMessage(message)) desk.stitch = stitchAfter(desk.stitch, message);
  else desk.research = researchAfter(desk.research, message);
  if (message.type === "delta" || message.type === "progress") {
    const body = page.querySelector<HTMLElement>(".r-body");
    if (body && !isDue) fillLive(body);
    return;
  }
  wakeButtons(message);
  drawSoon();
});

/** Stages whose cards show what these messages bring. */
const RESULT_STAGES: { readonly [Type in RankscanMessage["type"]]?: number } = {
  "stitch-engines": 1,
  "stitch-selected": 1,
  "stitch-bible": 2,
  "stitch-world": 2,
  "stitch-dev-review": 2,
  "stitch-dev-revised": 2,
  "stitch-premise": 3,
  "stitch-revision": 4,
  "stitch-opening": 4,
};

/** Takes the author along to what he has set going, or to what he has to read. */
function follow(message: RankscanMessage): void {
  resultStage = RESULT_STAGES[message.type] ?? resultStage;
  switch (message.type) {
    case "status":
      if (message.state !== "searching" && message.state !== "streaming") return;
      remember({ zone: message.phase === "scan" ? "scan" : "tear" });
      if (message.phase === "teardown") setFold("ranklist", false);
      return;
    case "report":
      if (desk.research.teardown.state !== "done") target = { selector: '[data-anchor="tear"]', block: "start" };
      remember({ zone: "tear" });
      return;
    case "notice":
      if (message.i !== undefined) takeBackIdea(message.i);
      return;
    case "mark":
      // What he made of the report is its text now.
      remember(withReportEdit(desk.memory, desk.research.teardown.text));
      return;
    case "stitch-reset":
      remember({ primary: "", secondaries: [], reportEdits: [] });
      return;
    case "stitch-notice":
      if (message.focus && message.message) lookAt("[data-notice]", "center");
      return;
    case "stitch-status":
      if (message.state === "error" && message.message !== desk.stitch.error) lookAt("[data-failure]", "center");
      return;
    case "stitch-engines":
      if (message.candidates.length > 0) lookAt('[data-anchor="stage-1"]', "start");
      return;
    case "stitch-premise":
      if (message.text) lookAt('[data-anchor="stage-3"]', "start");
      return;
    case "stitch-dev-revised":
      setFold("dev-revision-changes", true);
      lookAt('[data-anchor="dev-revision"]', "start");
      return;
    case "stitch-revert": {
      const key = message.target === "structure" && desk.mode === "quality" ? "stage-2" : "stage-3";
      setFold(key, true);
      lookAt(`[data-anchor="${key}"]`, "start");
    }
  }
}

function lookAt(selector: string, block: ScrollLogicalPosition): void {
  target = { selector, block };
  if (hasFlow(desk)) remember({ zone: "stitch" });
}

// Presses

/** Pressed buttons rest until the host has said something. */
const resting = new Set<HTMLButtonElement>();
let copying: HTMLButtonElement | undefined;

function ask(button: HTMLButtonElement, request: RankscanRequest): void {
  button.disabled = true;
  resting.add(button);
  if (request.type === "copy") copying = button;
  post(request);
}

function wakeButtons({ type }: RankscanMessage): void {
  for (const button of resting) button.disabled = false;
  resting.clear();
  // When copying fails, the host says so before it frees the button.
  if (type === "stitch-budget" && copying) showCopied(copying);
  copying = undefined;
}

function showCopied(button: HTMLButtonElement): void {
  const label = button.textContent;
  button.textContent = "已复制 ✓";
  setTimeout(() => {
    button.textContent = label;
  }, COPIED_MS);
}

function press(button: HTMLButtonElement): void {
  const { request, action = "", subject = "" } = button.dataset;
  if (request) {
    ask(button, JSON.parse(request));
    return;
  }
  const wanted = Object.hasOwn(ACTIONS, action) ? ACTIONS[action]?.(subject) : undefined;
  if (wanted) ask(button, wanted);
  draw();
  if (action === "edit-report") page.querySelector<HTMLElement>('[data-field="report"]')?.focus();
}

page.addEventListener("click", ({ target: clicked }) => {
  const button = (clicked as Element).closest<HTMLButtonElement>("button");
  if (button) {
    // One that asks first has a listener of its own.
    if (!button.disabled && !button.dataset.confirm) press(button);
    return;
  }
  const summary = (clicked as Element).closest("summary");
  if (summary) turnFold(summary);
});

page.addEventListener("input", ({ target: field }) => fieldTyped(field as HTMLInputElement));
page.addEventListener("change", ({ target: field }) => {
  if (choiceMade(field as HTMLInputElement)) draw();
});

document.addEventListener("keydown", (event) => {
  if (event.key === "Escape" && desk.info && !event.isComposing && !isComposing()) post({ type: "close" });
});

post({ type: "ready" });
