/** The two encyclopedias, in the order in which they are asked, and the addresses under which each of them answers. */
import { MIRROR_SOURCES, MOEGIRL_API } from "../../ai/settings/lookup-sources.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { type FandomSourceRecord, failedRecently } from "./source-record.ts";

export const WIKI_SITES = [
  { id: "moegirl", mirrorSetting: "moegirlMirror" },
  { id: "wikipedia", mirrorSetting: "wikipediaMirror" },
] as const;

type WikiSite = (typeof WIKI_SITES)[number];

export const MOEGIRL_HOST = new URL(MOEGIRL_API).host;

interface WikiAddress {
  api: string;
  label: string;
}

/** The author's mirror, then the official address; the one that answered last comes first. */
export function wikiAddresses(
  { id, mirrorSetting }: WikiSite,
  settings: Settings,
  record: FandomSourceRecord,
  failed: Record<string, number>,
): WikiAddress[] {
  const { official, label } = MIRROR_SOURCES[mirrorSetting];
  const mirror = settings[mirrorSetting].trim();
  const addresses: WikiAddress[] = [{ api: official, label }];
  if (mirror && mirror !== official) addresses.unshift({ api: mirror, label: `${label}（镜像）` });
  const answered = record.wiki && Object.hasOwn(record.wiki, id) ? record.wiki[id] : undefined;
  return addresses
    .sort((a, b) => Number(b.api === answered) - Number(a.api === answered))
    .filter(({ api }) => !failedRecently(failed, api));
}
