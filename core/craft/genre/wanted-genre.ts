/** Authors and models also write into a genre what a book is not: "古代经营（没有系统，没有言情主线）". */

/** Refuses a single word: "无系统都市" is 都市. */
const WITHOUT_RE = /(?:[无没非]|(?:不想?|别)谈)(?:男女|任何|明显)?(?:言情|爱情|恋爱|系统|异能|重生)(?:主?线|戏)?/g;
/** Refuses all that follows. 别 may belong to the word in front, 特别写实, and 不想 to anybody: 不想上班. */
const REFUSAL_RE =
  /不[想需]?[要写看走带含搞碰谈加设涉]|不[是以]|(?<![特级性告离分区个])别(?=[写要太带走搞谈碰加])|没有|拒绝|避[免开]|禁止|讨厌/;
/** Up to the next mark, or to where it turns to what is wanted: "不要言情只要权谋". */
const CLAUSE_RE = /([、/]?)[^\s\p{P}\p{S}]+?(?=[\s\p{P}\p{S}]|$|只|但|而|(?<![不别想需重主])要)/gu;

/** The text without what it refuses: "都市异能，不要言情" asks for no romance. */
export function wantedGenre(hint: string): string {
  return readHint(hint).wanted;
}

export function readHint(hint: string): { wanted: string; refused: string } {
  let refused = "";
  const refuse = (text: string) => {
    refused += `${text}\n`;
    return "";
  };
  let isRefusing = false;
  const readClause = (clause: string, listMark: string, at: number, text: string) => {
    const words = clause.slice(listMark.length);
    const refusal = REFUSAL_RE.exec(words);
    // A list goes on refusing, "不要言情、甜宠", but not behind a bracket: "古代（没有系统）、宅斗".
    const isListed = listMark !== "" && !/[）)】\]]/.test(text.charAt(at - 1)) && !/^[要写走只]/.test(words);
    isRefusing = refusal !== null || (isRefusing && isListed);
    if (!isRefusing) return clause;
    const front = words.slice(0, refusal?.index ?? 0);
    const object = words.slice(front.length + (refusal?.[0].length ?? 0));
    // "言情不要", "爱情不是主线"
    if (/^(?:太多|主线|重点)?$/.test(object)) return refuse(front);
    const genre = genreBehind(object);
    refuse(object.slice(0, object.length - genre.length));
    isRefusing = genre === "";
    const kept = front + genre;
    return kept && listMark + kept;
  };
  const wanted = hint
    .replace(/["“”「」]/g, "")
    .replace(WITHOUT_RE, refuse)
    .replace(CLAUSE_RE, readClause);
  return { wanted, refused };
}

/** "没有金手指的言情" is a romance; "没有太多的言情" and "没有腻人的言情戏" are none. */
function genreBehind(refused: string): string {
  const [, last = ""] = /(?<![多何式显])的([^的]+)$/.exec(refused) ?? [];
  return /(?:线|戏|情节|桥段|元素|成分|描写)$/.test(last) ? "" : last;
}
