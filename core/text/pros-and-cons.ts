/** What models call the two sides of a proposal, as a part of a pattern. */
export const PROS = "利|优[点势]|好处|强项|长处|亮点";
export const CONS = "弊端?|缺点|劣势|坏处|不足|短板|风险|隐患";
