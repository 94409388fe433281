/** How a book looks on the shelf: the colour and the letters of its cover, and the short texts beside it. */
import { formatThousands } from "../../../core/text/number-format.ts";

const COVER_GRADIENTS = [
  "linear-gradient(160deg, #423e37 0%, #26231c 100%)",
  "linear-gradient(160deg, #4a3f32 0%, #2a241c 100%)",
  "linear-gradient(160deg, #33453f 0%, #202b27 100%)",
  "linear-gradient(160deg, #443748 0%, #2a222d 100%)",
  "linear-gradient(160deg, #4a3a3a 0%, #2b2222 100%)",
] as const;

const COVER_MARKS_RE = /[\s·・,，。.!！?？:：;；'"“”‘’()（）《》\-—]/g;

const DAY_MS = 86_400_000;

/** The same title always has the same cover. */
export function coverGradient(title: string): string {
  let hash = 0;
  for (let i = 0; i < title.length; i++) hash = (Math.imul(hash, 31) + title.charCodeAt(i)) >>> 0;
  return COVER_GRADIENTS[hash % COVER_GRADIENTS.length] as string;
}

/** The first two characters of the title, marks aside. */
export function coverInitials(title: string): string {
  return [...title.replace(COVER_MARKS_RE, "")].slice(0, 2).join("") || "书";
}

export function formatShelfWords(words: number): string {
  return words < 10_000 ? `${formatThousands(words)} 字` : `${Number((words / 10_000).toFixed(1))} 万字`;
}

/** By elapsed time, not by the calendar: what was written 23 hours ago was written today. */
export function formatRelativeDay(isoTime: string, now = Date.now()): string {
  const time = Date.parse(isoTime);
  if (Number.isNaN(time)) return "";
  const days = Math.max(0, Math.floor((now - time) / DAY_MS));
  if (days === 0) return "今天";
  if (days === 1) return "昨天";
  if (days < 30) return `${days} 天前`;
  return new Date(time).toLocaleDateString("zh-CN", { month: "numeric", day: "numeric" });
}
