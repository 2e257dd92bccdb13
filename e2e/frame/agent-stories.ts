/** What agents do in tests and pictures of the timeline. */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import type { Script } from "../../tools/model-provider";
import { nameOnDisk } from "./agent";
import type { Riziro } from "./riziro";

/** A small program whose test fails. */
export const failingProgram = {
  "cart.mjs": `/** 购物车的总价，满一百元打九折。 */
export function total(items) {
  let sum = 0;
  for (const { price, count } of items) {
    sum += price + count;
  }
  return sum >= 100 ? sum * 0.9 : sum;
}
`,
  "cart.test.mjs": `import { total } from "./cart.mjs";

const paid = total([{ price: 20, count: 3 }]);
if (paid !== 60) {
  console.error(\`Error: 应付 60 元，算出 \${paid} 元\`);
  process.exit(1);
}
console.log("1 项测试通过");
`,
};

/**
 * Played twice with different outcomes: it fails before the edit and passes after it. It runs for
 * real, so the session needs the files of `failingProgram` in its working folder.
 */
const runTest = { call: "Bash", with: { command: "node cart.test.mjs" } };
/**
 * The figures are those of the program: 20 + 3 gives 23 and 20 × 3 gives 60. Both are below 100,
 * so the discount plays no part.
 */
const answer = `测试已经通过。

原因在 \`cart.mjs\` 第 5 行：单价和数量被**相加**了，应当相乘。

- 改动只有一行
- 满减的逻辑没有问题

| 商品 | 修改前 | 修改后 |
| --- | --- | --- |
| 20 元 × 3 | 23 元 | 60 元 |`;

/** How an agent mends it. */
export const mending: Script[] = [
  { steps: [{ think: "先运行测试，看它为什么失败。" }, { say: "我先运行测试，看看失败的原因。" }, runTest] },
  {
    steps: [
      { call: "Read", with: { file_path: "cart.mjs" } },
      { call: "Grep", with: { pattern: "total", output_mode: "content" } },
    ],
  },
  {
    steps: [
      { say: "单价和数量应当相乘，这里写成了相加。" },
      { call: "Edit", with: { file_path: "cart.mjs", old_string: "price + count", new_string: "price * count" } },
    ],
  },
  { steps: [runTest] },
  { steps: [{ say: answer }] },
];

/**
 * Shared by all the makers of stored messages below, so that no two have the same id.
 */
let lastLine = 0;
/**
 * Each message is a second later than the one made before it. They have to be made in the order in
 * which they should appear: the first is `line-1` at 1_700_000_001_000.
 */
const stamp = () => ({ uuid: `line-${++lastLine}`, _createdAt: 1_700_000_000_000 + lastLine * 1000 });

export const storedPrompt = (text: string): SDKMessage => ({
  type: "user",
  message: { content: [{ type: "text", text }] },
  ...stamp(),
});

/**
 * Plain strings are a short form for text blocks; other blocks pass through as they are.
 */
export const storedReply = (...content: (SDKContentBlock | string)[]): SDKMessage => ({
  type: "assistant",
  message: {
    model: "riziro-small",
    content: content.map((block) => (typeof block === "string" ? { type: "text", text: block } : block)),
  },
  ...stamp(),
});

/**
 * Gives the call and its result as a pair tied by one id. The id is taken before either is
 * stamped: with `lastLine` at 3 it is `call-3`, the messages become `line-4` and `line-5`, and the
 * next pair gets `call-5`. Spread the result into the list of messages.
 */
export function storedCall(name: string, input: object, result: string, details?: object): SDKMessage[] {
  const id = `call-${lastLine}`;
  const content = [{ type: "tool_result" as const, tool_use_id: id, content: result }];
  return [
    storedReply({ type: "tool_use", id, name, input }),
    { type: "user", message: { content }, tool_use_result: details, ...stamp() },
  ];
}

/**
 * The stamp comes last, so `fields` can replace the subtype but not the id or the time.
 */
export const storedNotice = (subtype: string, fields: object = {}): SDKMessage => ({
  type: "system",
  subtype,
  ...fields,
  ...stamp(),
});

/** For a session whose log no running host has read. A page shows it once it has been reloaded. */
export function storeLog({ root }: Pick<Riziro, "root">, sessionId: string, messages: readonly SDKMessage[]): void {
  // One message per line, as `storedAgentMessages` reads them back. JSON escapes line breaks
  // within a text, so they cannot split a line.
  const lines = messages.map((message) => `${JSON.stringify(message)}\n`);
  mkdirSync(path.join(root, "agent-sessions"), { recursive: true });
  // Replaces a log that is already there instead of adding to it.
  writeFileSync(path.join(root, "agent-sessions", `${nameOnDisk(sessionId)}.jsonl`), lines.join(""));
}
