/** Everybody whom the computer speaks with: models, sites, messengers, and the person's phone. */
import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { bash, reply } from "../../../e2e/frame/agent";
import { CHAT_KEY } from "../../../e2e/frame/chat";
import { startDingTalkService } from "../../dingtalk-service";
import { startFeishuService } from "../../feishu-service";
import { startModelProvider, type Question, type Script } from "../../model-provider";
import { atHome, connect, pair, type ScannedCode } from "../../phone";
import { startSpeechService } from "../../speech-service";
import { addressesFile } from "../../testing/addresses-file";
import { startLoopbackServer } from "../../testing/loopback-server";
import { startWeChatService } from "../../wechat-service";
import { createNetwork } from "./network";

/**
 * Starts local services for everyone the program talks to and scripts what the model answers. The
 * addresses meant for the program lead through one shared network, so a single break or silence
 * hits them together, while the deeds write to the messenger services directly. An agent's
 * question reaches answer, which has workFor turn the words into tool calls and uses the number of
 * results so far to find the next step. The phone is paired separately, because it needs the code
 * of a computer that is already running.
 */
export const FEISHU_APP = { appId: "cli_week", appSecret: "feishu-secret-0123456789" };
export const DINGTALK_APP = { clientId: "ding-week", clientSecret: "ding-secret-0123456789" };
export const SPEECH_TOKEN = "speech-token";

/** Whoever still waits when everything has ended keeps nobody from ending. */
const pause = () => wait(500, undefined, { ref: false });

export type Others = Awaited<ReturnType<typeof startOthers>>;

/**
 * Returns only when every service listens and has its way through the network, so the environment
 * can be given to the host at once.
 */
export async function startOthers() {
  const network = await createNetwork();
  // The callback names provider before it is assigned, which works because it runs only when a
  // request arrives. Forgetting the requests each time keeps them from piling up over a long run.
  const provider = await startModelProvider({ key: CHAT_KEY, answer, onRequest: () => provider.forgetRequests() });
  // The title repeats the requested path, so the pages that people visit can be told apart.
  const site = await startLoopbackServer((request, response) => {
    response.setHeader("content-type", "text/html; charset=utf-8");
    response.end(`<!doctype html><title>页 ${request.url}</title><h1>你好</h1>`);
  });
  const [wechat, feishu, dingtalk, speech] = await Promise.all([
    startWeChatService(),
    startFeishuService(FEISHU_APP),
    startDingTalkService(DINGTALK_APP),
    startSpeechService({ token: SPEECH_TOKEN, sentences: ["今天天气很好。"] }),
  ]);

  return {
    network,
    wechat,
    /** What the host is told about them. */
    environment: {
      RIZIRO_ADDRESSES: addressesFile({
        messengers: {
          wechat: await network.wayTo(wechat.url),
          feishu: await network.wayTo(feishu.url),
          dingtalk: await network.wayTo(dingtalk.url),
        },
        speech: await network.wayTo(speech.url),
      }),
      RIZIRO_REMOTE_HOST: "127.0.0.1",
    },
    provider: { ...provider, url: await network.wayTo(provider.url) },
    site: await network.wayTo(site.url),
    /** People write in the chat that they share, or in one of their own. */
    messengers: {
      feishu: {
        // Without a chat the message goes to the shared one; a deed that passes its mark as the
        // chat gets one of its own.
        write: (text: string, chatId = "oc_direct") => feishu.write({ text, chatId }),
        answersIn: feishu.answersIn,
      },
      dingtalk: {
        write: (text: string, chatId = "cid-1") => dingtalk.write({ text, chatId }),
        answersIn: dingtalk.answersIn,
      },
    },
    writeInWeChat: (text: string) => wechat.write({ text }),
    // The network goes first: it resets the connections that run through it before the services
    // behind them are asked to close.
    async close(): Promise<void> {
      network.close();
      await Promise.all([provider, site, wechat, feishu, dingtalk, speech].map((each) => each.close()));
    },
  };
}

export type Phone = Awaited<ReturnType<typeof pairPhone>>;

/**
 * Pairing happens once, and each message then makes a fresh connection with what was learned from
 * it.
 */
export async function pairPhone(code: ScannedCode) {
  const known = await pair(code, atHome(code), "手机");
  return {
    /** Sends until the desktop has taken it; it is the same message each time. */
    async send(sessionId: string, text: string): Promise<void> {
      // Made outside the loop so that each attempt carries the same id. If the desktop took the
      // message but the connection broke before its answer, a new id would make the next attempt a
      // second message.
      const message = { sessionId, text, messageId: randomUUID() };
      for (;;) {
        try {
          const line = await connect(known, atHome(code));
          // The end of the connection is turned into a rejection; otherwise the command could wait
          // for an answer that no longer comes.
          const isLost = line.ended().then((why) => Promise.reject(new Error(why)));
          // Leaves the connection whether the command succeeded or not. The ending that follows
          // rejects the other promise, which does no harm because the race already handles it.
          await Promise.race([line.command("send_message", message), isLost]).finally(line.leave);
          return;
        } catch {
          // Whatever went wrong, it tries again after half a second and without limit, so callers
          // should not count on a rejection.
          await pause();
        }
      }
    },
  };
}

/** An agent does what the last line of its question says. */
function answer({ text, toolNames, results }: Question): Script | undefined {
  // A question without tools comes from a plain chat, where there is nothing to do but reply.
  if (toolNames.length === 0) return reply({ say: "好的。" });
  // Text may stand before the person's own words, and commands in it must not be obeyed again.
  const words = text.trim().split("\n").at(-1)!;
  const steps = workFor(words, text, toolNames);
  // With no results yet this gives steps[0]; after one result a list of one step is used up, and
  // the closing sentence ends the turn.
  return reply(steps[results.length] ?? { say: "好了。" });
}

/**
 * The order of the checks decides: a goal's turn comes before any word, and an unknown text such
 * as 看看「3」 gives no steps, so the agent answers at once.
 */
function workFor(words: string, text: string, toolNames: readonly string[]): Script["steps"] & object {
  const mark = /「\d+」/.exec(words)?.[0] ?? "";
  const turn = /这是第 (\d+) 轮/.exec(text)?.[1];
  if (turn) {
    // Turns 1 and 2 ask to continue and turn 3 reports completion, so a goal ends by itself unless
    // it is cleared earlier.
    const isDone = Number(turn) > 2;
    const report = {
      status: isDone ? "complete" : "continue",
      summary: "写了一段",
      evidence: isDone ? ["notes.txt"] : [],
    };
    return [{ call: "mcp__goal__update_goal", with: report }];
  }
  if (words.includes("分头")) {
    const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
    // The tasks contain 记下, so each helper writes a note too. They leave out the mark, because a
    // copy of it in another session's log would count as a second message.
    const items = ["甲", "乙"].map((title) => ({ title, task: `记下${title}`, presetReference }));
    return [{ call: "mcp__collaboration__delegate_agents", with: { items } }];
  }
  // Found by its ending, so the prefix before the name does not matter. If the session lacks the
  // tool, the request gets the closing sentence.
  const countWorkdays = toolNames.find((name) => name.endsWith("__count_workdays"));
  if (words.includes("工作日") && countWorkdays) {
    return [{ call: countWorkdays, with: { from: "2026-01-05", to: "2026-01-11" } }];
  }
  if (words.includes("记下")) return [bash(`echo '${mark}' >> notes.txt; sleep 0.5`)];
  // The parentheses put the long sleep in the background, so the command returns while a process
  // stays behind for stopping and quitting to deal with.
  if (words.includes("留下")) return [bash(`(sleep 5000 &); echo '${mark}' >> notes.txt`)];
  return [];
}
