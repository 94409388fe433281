/** Which checks may hold the author up. All others only tell him. */

export const CHECK_POLICY_RULE = "新增检查默认只报不改；只有「继续下去会产生不可逆错误」才升为阻断。";

const CHECK_POLICY_ITEMS = [
  { key: "outline-before-prose", label: "无细纲写正文", level: "blocking" },
  { key: "degeneration-blocking", label: "退化硬伤（存入正文前确认）", level: "blocking" },
  { key: "stale-diff", label: "过期 diff", level: "blocking" },
  { key: "outline-contract", label: "细纲字段缺项", level: "advisory" },
  { key: "local-scans", label: "本地规则扫描（词/句式/格式/对账）", level: "advisory" },
] as const;

export function blockingCheckLabels(): string[] {
  return CHECK_POLICY_ITEMS.filter(({ level }) => level === "blocking").map(({ label }) => label);
}
