/** What goes into each panel's page: its title, its stylesheets in layering order and its scripts in running order. */
import safeArea from "../ui/behaviours/safe-area.ts?page-script";
import settingsNavStyle from "../ui/behaviours/settings-nav.css?page-style";
import settingsNav from "../ui/behaviours/settings-nav.ts?page-script";
import panelBolder from "../ui/layers/panel-bolder.css?page-style";
import panelBolderSettings from "../ui/layers/panel-bolder-settings.css?page-style";
import panelMobile from "../ui/layers/panel-mobile.css?page-style";
import theme from "../ui/layers/panel-theme.css?page-style";
import panelV3 from "../ui/layers/panel-v3.css?page-style";
import panelV3Settings from "../ui/layers/panel-v3-settings.css?page-style";
import panelWindow from "../ui/layers/panel-window.css?page-style";
import typeScale from "../ui/layers/type-scale.css?page-style";
import type { PanelId } from "./panel-ids.ts";

/**
 * The finished texts for one panel's page. Stylesheets stay apart in a list, while the scripts are
 * already joined into one text.
 */
export interface PanelAssets {
  readonly title: string;
  /** First to last; a later one overrides an earlier one. */
  readonly cssTexts: readonly string[];
  readonly jsText: string;
}

/** What several panels share is at hand; what belongs to one panel loads when that panel is first opened. */
type Source = string | (() => Promise<{ default: string }>);

interface PanelEntry {
  readonly title: string;
  /**
   * The position in the list is the layer: of two rules with equal weight, the one from the later
   * sheet wins.
   */
  readonly styles: readonly Source[];
  /**
   * These run from first to last, the panel's own page script before the shared behaviours.
   */
  readonly scripts: readonly Source[];
}

/**
 * Joined into one text, so the type scale and the theme count as a single sheet at the bottom of a
 * panel, with the scale first.
 */
const panelTheme = `${typeScale}\n${theme}`;
/** What panels that fill the window begin with. */
const windowTheme = [panelTheme, panelWindow];
/** What every panel has above its own stylesheets. */
const commonLook = [panelMobile, panelBolder, panelV3];
/**
 * The diff and the candidates panel both list this. As a function it loads nothing until one of
 * them is opened, and a module that has been imported once isn't evaluated again for the other.
 */
const diffStyle: Source = () => import("../../core/media/diff/diff.css?page-style");

/**
 * The record type makes the compiler ask for an entry for each PanelId. Two entries depart from
 * the usual layering of own sheets below the common look. The studio has its base sheet below it
 * and the sheets of its single views above, so those override the common look. The settings panel
 * spells the common sheets out, because its own additions must follow directly on the bolder and
 * the V3 sheet that they build upon.
 */
const PANELS: Readonly<Record<PanelId, PanelEntry>> = {
  studio: {
    title: "工作台",
    styles: [
      panelTheme,
      () => import("../../core/media/studio/styles/base.css?page-style"),
      ...commonLook,
      () => import("../../core/media/studio/styles/navigation.css?page-style"),
      () => import("../../core/media/studio/styles/top-bar.css?page-style"),
      () => import("../../core/media/studio/styles/reader.css?page-style"),
      () => import("../../core/media/studio/styles/documents.css?page-style"),
      () => import("../../core/media/studio/styles/checks.css?page-style"),
      () => import("../../core/media/studio/styles/outline.css?page-style"),
      () => import("../../core/media/studio/styles/shelf.css?page-style"),
      () => import("../../core/media/studio/styles/characters.css?page-style"),
      () => import("../../core/media/studio/styles/ledgers.css?page-style"),
      () => import("../../core/media/studio/styles/data.css?page-style"),
      () => import("../../core/media/studio/styles/overview.css?page-style"),
      () => import("../../core/media/studio/styles/dialogs.css?page-style"),
      () => import("../../core/media/studio/styles/guide.css?page-style"),
      () => import("../../core/media/studio/styles/reading-settings.css?page-style"),
    ],
    scripts: [() => import("../../core/media/studio/studio-page.ts?page-script"), safeArea],
  },
  settings: {
    title: "设置",
    styles: [
      panelTheme,
      () => import("../../core/media/settings/settings.css?page-style"),
      panelMobile,
      panelBolder,
      panelBolderSettings,
      panelV3,
      panelV3Settings,
      settingsNavStyle,
    ],
    scripts: [() => import("../../core/media/settings/settings-page.ts?page-script"), safeArea, settingsNav],
  },
  diff: {
    title: "改稿对比",
    styles: [...windowTheme, diffStyle, ...commonLook],
    scripts: [() => import("../../core/media/diff/diff-page.ts?page-script"), safeArea],
  },
  candidates: {
    title: "多候选改写",
    styles: [
      ...windowTheme,
      diffStyle,
      () => import("../../core/media/candidates/candidates.css?page-style"),
      ...commonLook,
    ],
    scripts: [() => import("../../core/media/candidates/candidates-page.ts?page-script"), safeArea],
  },
  brainstorm: {
    title: "头脑风暴",
    styles: [...windowTheme, () => import("../../core/media/brainstorm/brainstorm.css?page-style"), ...commonLook],
    scripts: [() => import("../../core/media/brainstorm/brainstorm-page.ts?page-script"), safeArea],
  },
  rankscan: {
    title: "扫榜拆书",
    styles: [...windowTheme, () => import("../../core/media/rankscan/rankscan.css?page-style"), ...commonLook],
    scripts: [() => import("../../core/media/rankscan/rankscan-page.ts?page-script"), safeArea],
  },
  paradigm: {
    title: "范式库",
    styles: [...windowTheme, () => import("../../core/media/paradigm/paradigm.css?page-style"), ...commonLook],
    scripts: [() => import("../../core/media/paradigm/paradigm-page.ts?page-script"), safeArea],
  },
};

/**
 * Looks up the panel's entry, turns every source into text and joins the scripts. Each call puts
 * together a new object, while the modules behind it come from the module cache after the first
 * load. If one import fails, the whole call rejects, so a panel never gets half of its sheets.
 */
export async function loadPanelAssets(id: PanelId): Promise<PanelAssets> {
  const { title, styles, scripts } = PANELS[id];
  // Loads all sources at once, but Promise.all returns the texts in the order of the list,
  // whichever arrives first. Layering and running order depend on that. A source that is a string
  // already passes through as it is.
  const load = (sources: readonly Source[]) =>
    Promise.all(sources.map(async (source) => (typeof source === "string" ? source : (await source()).default)));
  // Styles and scripts don't wait for each other, so opening a panel takes as long as its slowest
  // import, not the sum of them.
  const [cssTexts, jsTexts] = await Promise.all([load(styles), load(scripts)]);
  // The break and the semicolon keep a script that ends without one from running into the next.
  return { title, cssTexts, jsText: jsTexts.join("\n;") };
}
