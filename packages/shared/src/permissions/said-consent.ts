/**
 * How the words of a sentence that agrees may follow each other. Known words alone are not enough: "我同意了再执行",
 * "每次都要确认" and "是你删的" consist of nothing else. Each letter is the part of one word, and "," is a pause.
 */

/** "执行一次这条命令" */
const DOING = "D(?:X(?![GCEF]))?(?:O(?:RO)?)?(?:X(?![GCEF]))?";
/** "可以的", but not "可以的继续" */
const END = "(?:R(?![AMYZ]*D))?";
/** "那就", "这个", "我觉得这样" */
const TOPIC = "(?:WJ?|(?:I?V)?OJ?)?";
const OPINION = "(?:I?V|I)?";

const CONSENTS = [
  // 好的, 那行吧, 这样就行, 我觉得可以, 你可以
  `(?<![DX])${TOPIC}(?:I?V)?A?E(?!Q)(?:R?H?|B)`,
  `(?:${TOPIC}|(?<![^])J)(?:I?V)?[AM]?Y?F(?!Q)(?:${END}H?|B)`,
  // 对, 是的
  "(?<![^,ER])S(?=[RH,]|$)R?H?",
  // 我没意见, 都行, 这个没问题
  `${TOPIC}${OPINION}A?U(?:R?H?|B)`,
  // 我同意你的方案, 允许一次
  `(?<!D)(?:OJ?)?${OPINION}A?G(?:L(?=[R,]|$))?(?:YR?)?(?:O(?:RO)?)?(?:X(?!G))?(?:${END}|B)`,
  // 确认执行; whoever says more may want something to be made sure of: 确认没问题
  `(?<![^,R])I?C(?:[AM]?${DOING}B?|O(?:RO)?R?|L|R)?(?=,|$)`,
  // 需要, 必须的; "需要确认" is a condition.
  "(?<![^,E])W?NR?(?=,|$)",
  // 那你就直接执行吧, 可以执行了. "没问题就继续" is a condition, too.
  `(?:W(?:Y?J)?|(?<![^])J|OJ?)?Z?Y?[AM]*${DOING}(?:(?<=F[^,]*)[RL])?B?`,
];
/** What may stand around it. */
const ASIDES = [
  "T(?:YL?(?=,|$)|L?(?![YGC]))",
  "(?<!E)Y?QY?L?",
  "(?:WJ?)?ZY?L?(?=,|$)",
  "I?KL?(?!C)",
  "(?<![^,])(?:MR?B?|B)(?=,|$)",
  // 好了，继续
  "(?<!D)[EF]L(?=,|$)",
  "(?<![^,])[JO]?X(?=,|$)",
  "[Wv](?=,|$)",
  // 以后都允许, 允许本次会话, 不用再问了
  "a(?=A?[GFUz])",
  "(?<=[EG][^,]*)a(?=,|$)",
  "zI?L?",
];
const AROUND = `(?:${ASIDES.join("|")}|,)*`;
const CONSENT = new RegExp(`^${AROUND}(?:${CONSENTS.join("|")})(?:${[...CONSENTS, ...ASIDES].join("|")}|,)*$`);
/** Longer ones are read by the agent. */
const MOST_PARTS = 30;

/** Who says the same twice says it once: 好的好的, 对对对. What only gives a sentence its tone has no place in it. */
const inShort = (parts: string) => parts.replaceAll("P", "").replaceAll(/([^,])\1+|,+/g, (same) => same[0]!);

export function agrees(parts: string): boolean {
  const sentence = inShort(parts);
  return sentence.length <= MOST_PARTS && CONSENT.test(sentence);
}

/** "好吧，算了": they have heard it, and refuse. */
export const hearsOnly = (parts: string): boolean =>
  /^(?:(?:W?E[RHB]*L?|KL?),*)+(?![^]*[ESFUGCN])/.test(inShort(parts));
