/** A turn in a chat of Feishu: a card that grows while the agent works. What no card shows follows as cards that stay. */
import type { ReplyPlace, Said, TurnReply } from "../platform";
import { failureOf, textSaidIn } from "../chat/text-reply";
import { openGrowingCard, type GrowingCard, type GrowingCardParts } from "./cards/growing-card";
import { forMessageCard, splitMarkdown } from "./cards/markdown";
import { divider, errorCard, markdown, messageCard, note } from "./cards/message-card";
import { runCard } from "./cards/run-card";
import {
  callsOf,
  endedRunState,
  failed,
  interrupted,
  newRunState,
  reduceRunState,
  replyText,
  type RunState,
} from "./cards/run-state";

interface TurnReplyParts extends GrowingCardParts {
  /** Names in this chat become mentions. */
  mention(text: string): string;
  stopHint?: string;
}

/**
 * Bound to the states of a run by satisfies: a new status does not compile until it has a heading.
 */
const HEADINGS = {
  running: "Agent 处理中",
  done: "Agent 已完成",
  error: "Agent 出错",
  interrupted: "Agent 已中断",
} satisfies Record<RunState["status"], string>;

export async function openTurnReply(
  { mention, stopHint = "发送 `/stop` 可终止当前任务", ...parts }: TurnReplyParts,
  { chatId, messageId, heading, write }: ReplyPlace,
): Promise<TurnReply> {
  // Replaced by a new state at each change. drawn reads it when called, so a card drawn after an
  // assignment shows the new state.
  let state = newRunState();
  const drawn = (shown = state) =>
    runCard(shown, { header: `${heading()} · ${HEADINGS[state.status]}`, stopHint, mention });
  /** The reply does not stand in it. A card that still says that the agent works would be wrong for ever. */
  function closeCard(isDelivered: boolean): void {
    const where = isDelivered ? "回复见下方消息。" : "回复没能发到这里，请到 Riziro 的会话里看。";
    // Puts one step in place of all others, so the card gets short however long the turn was,
    // while its heading still tells how the turn ended.
    void card?.finish(drawn({ ...state, steps: [{ id: "", thinking: "", blocks: [where] }] }).card);
  }
  // Stays undefined when the card could not be opened. The turn goes on without it, and end sends
  // the whole reply as messages.
  let card: GrowingCard | undefined;
  try {
    card = await openGrowingCard(parts, { chatId, messageId, heading: heading() }, drawn().card);
  } catch (error) {
    console.warn("[飞书 Bridge] 流式卡片创建失败:", error);
  }
  /** What the agent has said since its last answer. */
  let later = "";
  // Set by the first of stopped, end or refused. From then on the state takes no more payloads,
  // and hear gathers the agent's words in later.
  let isOver = false;

  function messagesOf(text: string, { names, seconds }: { names: string[]; seconds: number }): Said[] {
    // A turn without words still gets one line, so that the person sees that it is over.
    if (!text.trim()) return [`${heading()} | ${HEADINGS[state.status]}（无文本输出）`];
    const pieces = splitMarkdown(forMessageCard(text.trim()));
    return pieces.map((piece, place) => {
      // Tools and time stand only under the last piece of a reply that was split.
      const about = place === pieces.length - 1 ? noteOf(names, seconds) : "";
      const elements = [markdown(mention(piece)), ...(about ? [divider, note(about)] : [])];
      return { card: messageCard("Riziro Agent", "blue", elements, heading()) };
    });
  }
  const failureCard = (why: string | undefined): Said => ({ card: errorCard(`${heading()}：${why}`) });
  /** What follows where no card shows it. */
  function messagesWithoutCard(): Said[] {
    if (state.status === "error") return [failureCard(state.errorMsg)];
    const names = callsOf(state).map(({ name }) => name);
    return messagesOf(replyText(state), { names, seconds: (state.meta.durationMs ?? 0) / 1000 });
  }
  // With no names and no seconds noteOf gives an empty string, and the divider and note are left
  // away.
  const bare = { names: [], seconds: 0 };

  return {
    hear(payload) {
      if (isOver) return void (later += textSaidIn(payload));
      const next = reduceRunState(state, payload);
      // The same object back means that nothing visible has changed, which spares the card an
      // update.
      if (next === state) return;
      state = next;
      card?.update(drawn().card);
    },
    stopped() {
      if (isOver) return;
      isOver = true;
      state = interrupted(state);
      void card?.finish(drawn().card);
    },
    async end(completion) {
      if (isOver) {
        // Stopped, or it has answered before and went on in the background.
        const text = later;
        // Emptied before anything is sent, so that a further end tells only what was said after
        // this one. After a stop the words are discarded.
        later = "";
        if (state.status === "interrupted") return;
        const said = text.trim() ? messagesOf(text, bare) : [];
        if (completion.outcomeStatus === "failed") said.push(failureCard(failureOf(completion)));
        if (said.length > 0) await write(said).post().isSafe;
        return;
      }
      isOver = true;
      state = endedRunState(state, completion);
      const last = drawn();
      // Prepared before the card is finished, and then settled one way or the other: posted when
      // the card could not show the end, dropped when it did.
      const letter = write(messagesWithoutCard());
      const isShown = card !== undefined && (await card.finish(last.card));
      if (!isShown) {
        // This isOver is a promise for the delivery and hides the flag of the same name. It is not
        // awaited: the caller waits only until the message is safe, and closeCard writes the
        // outcome into the card later.
        const { isSafe, isOver } = letter.post();
        void isOver.then(closeCard, () => {});
        return isSafe;
      }
      // A card that had to leave something out is followed by the whole reply, not just by the
      // missing part.
      const rest = last.isWhole ? undefined : write(messagesOf(replyText(state), bare)).post();
      letter.drop();
      await rest?.isSafe;
    },
    async refused(why) {
      isOver = true;
      state = failed(state, why);
      // Without a card the result is undefined, which counts as not shown, and the reason is sent
      // as a plain message.
      if (!(await card?.finish(drawn().card))) await write([why]).post().isSafe;
    },
  };
}

/**
 * Counts calls by name in the order of their first use. Read, Read and Bash in 12.34 seconds give
 * "工具: Read ×2、Bash  ·  耗时 12.3s"; a part with nothing to tell is left out together with its
 * separator.
 */
function noteOf(names: readonly string[], seconds: number): string {
  const counts = new Map<string, number>();
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1);
  const tools = [...counts].map(([name, count]) => (count > 1 ? `${name} ×${count}` : name)).join("、");
  return [tools && `工具: ${tools}`, seconds > 0 && `耗时 ${seconds.toFixed(1)}s`].filter(Boolean).join("  ·  ");
}
