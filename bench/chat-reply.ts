import { ask, CHAT_KEY, composerOf, replyHasEnded, send, startChat, type Chat } from "../e2e/frame/chat";
import type { Script } from "../tools/model-provider";
import { framesDuring } from "./frames";
import { once, slowest, type Measurement } from "./measurement";
import { timeUntilShown } from "./shown-text";
import { workWith } from "./work-with";

const runs = 5;
const sentence = "文字应当一直流动，**读的人**不必等它，已经写好的段落也不再重画。";

/** About 600 pieces. */
const threeSeconds: Script = {
  piecesPerSecond: 200,
  steps: [{ say: `${`${sentence.repeat(4)}\n\n`.repeat(20)}终` }],
};

/** No model answers at once, and against no time at all no ratio can be taken. */
const afterHalfASecond: Script = { piecesPerSecond: 200, steps: [{ waitMs: 500 }, { say: `首${sentence}` }] };

export const firstWord = wordShown("从回车到看见第一个字（模型 0.5 秒后开口）", afterHalfASecond, "首");
export const lastWord = wordShown("从回车到看见最后一个字（3 秒，每秒 200 片）", threeSeconds, "终");

function wordShown(title: string, script: Script, word: string): Measurement {
  return {
    title,
    bare: "直接 fetch 同样的流",
    aim: { atMostTimesBare: 1.1 },
    run: () =>
      withChat(async ({ page, provider }) => {
        const times = { ours: [] as number[], bare: [] as number[] };
        for (let run = 0; run < runs; run++) {
          provider.play(script, script);
          times.bare.push(await fetchUntil(provider.url, word));
          await composerOf(page).fill("请写");
          times.ours.push(...(await timeUntilShown(page, [word], () => page.keyboard.press("Enter"))));
          await replyHasEnded(page);
          // The word must not be in the last message before it has come anew.
          await ask(page, `第 ${run} 次`);
        }
        return times;
      }),
  };
}

async function fetchUntil(url: string, word: string): Promise<number> {
  const startedAt = performance.now();
  const response = await fetch(`${url}/v1/chat/completions`, {
    method: "POST",
    headers: { authorization: `Bearer ${CHAT_KEY}` },
    body: JSON.stringify({ model: "riziro-small", stream: true, messages: [{ role: "user", content: "请写" }] }),
  });
  for await (const text of response.body!.pipeThrough(new TextDecoderStream())) {
    if (text.includes(word)) return performance.now() - startedAt;
  }
  throw new Error(`The stream has ended without "${word}".`);
}

const code = (lines: number) =>
  Array.from({ length: lines }, (_, line) => `const total${line} = sum(rows, "price") * ${line}; // 小计`).join("\n");
const section = `## 一节\n\n${sentence}\n\n${`- ${sentence}\n`.repeat(13)}\n\`\`\`ts\n${code(79)}\n\`\`\`\n\n`;
/** Ten sections of 100 lines, and 1,000 lines of code in one piece. */
const longReply = `${section.repeat(10)}\`\`\`ts\n${code(998)}\n\`\`\``;

const longReplyFrames = once(() => withChat(recordLongReply));

export const slowFrames = frames("2000 行带代码的回复写入时，最慢的百分之一的帧", 0.99, 50);
export const longestFrame = frames("2000 行带代码的回复写入时，最慢的一帧", 1, 150);

function frames(title: string, share: number, atMostMs: number): Measurement {
  return { title, bare: "静止窗口的帧", aim: { atMostMs }, run: async () => slowest(share, await longReplyFrames()) };
}

async function recordLongReply({ page, provider }: Chat) {
  const bare = await framesDuring(page, () => page.waitForTimeout(3_000));
  provider.play({ piecesPerSecond: 1_500, steps: [{ say: longReply }] });
  const ours = await framesDuring(page, async () => {
    await send(page, "请写");
    // A locator would search the growing page over and over, on the thread that is being timed.
    await page.waitForFunction(() => document.querySelector("[data-message-role][aria-busy=true]"));
    await page.waitForFunction(() => !document.querySelector("[data-message-id^=live]"), null, { timeout: 120_000 });
  });
  await page.locator("span[style*=color]", { hasText: "total997" }).waitFor();
  return { ours, bare };
}

/** After a first reply: what is loaded once for all conversations is part of the start. */
async function withChat<Result>(work: (chat: Chat) => Promise<Result>): Promise<Result> {
  return workWith(await startChat({ providers: ["custom"] }), async (chat) => {
    await ask(chat.page, "你好");
    return work(chat);
  });
}
