import { expect, test } from "vitest";
import { isDeathRecorded, isOwnDeath, saysAlive, saysDead } from "./life-status.ts";

const words = (list: string) => list.trim().split(/\s+/);

const DEAD = words(`
  死亡 已死 死了 战死 牺牲 病逝 身亡 殒命 毙命 坐化 驾崩 被杀 死亡（坠崖） 死亡，魂飞魄散 死亡（死因不明） **死亡** 战死于北关 坠崖身亡 重伤不治，身亡
  为救林舟牺牲 被黑衣人一剑刺死 已被处决 重伤；死亡 自尽身亡 服毒自尽身亡 葬身火海 葬身于大漠`);
/** At death's door, said to be dead, dead in a dream, or another one's death. */
const LIVING = words(`
  死亡倒计时六天 濒死 死亡边缘 死在旦夕 死里逃生 死战不退 心如死灰 死亡威胁解除 假死 死亡（假死脱身） 死亡（对外） 死亡，实则被救走 死亡？尸首未见
  死亡，残魂附于玉佩 死亡（梦中） 死亡。醒来后回到十年前 疑似死亡 传闻已死 牺牲左臂 死亡（父亲） 师父病逝，闭门不出 得知兄长战死 被迫杀死师父 被杀手追杀
  江雪身亡，悲痛欲绝 险些葬身火海 死无葬身之地`);

test("only what leaves no doubt is a death", () => {
  expect(DEAD.filter((status) => !saysDead(status))).toEqual([]);
  expect(LIVING.filter((status) => saysDead(status))).toEqual([]);
  expect(words("第三卷末死亡 死亡（对外） 存活").map(isDeathRecorded)).toEqual([true, false, false]);
});

test("who has left for good died of what his last state ends with", () => {
  const ends = words("力战而死 自爆金丹，与敌同归于尽 远走他乡 假死，远走他乡 险些丧命，远走他乡");
  expect(ends.filter((status) => saysDead(status))).toEqual([]);
  expect(ends.filter((status) => saysDead(status, true))).toEqual(ends.slice(0, 2));
});

test("behind a name stands his own death, or something else beside it", () => {
  const notes = words("战死 战死于北关 重伤不治，身亡 坠崖身亡，尸骨无存 战死，影子 影子，战死 影子；战死 替身已死");
  expect(notes.filter(isOwnDeath)).toEqual(notes.slice(0, 4));
});

test("who was thought dead comes back in many words, but not by a grave or a memory", () => {
  const back = words("存活 仍活着 实为假死 并未死亡，藏身渡口 重伤，但活着 死里逃生 活着归来");
  expect(back.filter((status) => !saysAlive(status))).toEqual([]);
  expect([...DEAD, ...words("生死不明 复活失败 下葬 活着（回忆）")].filter(saysAlive)).toEqual([]);
});
