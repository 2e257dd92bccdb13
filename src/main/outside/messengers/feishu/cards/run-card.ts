/** The growing card of a turn, in the second form of the platform's cards. Each version is whole. */
import { isRecord } from "@riziro/shared";
import { forCard, MOST_IN_CARD } from "./markdown";
import { callsOf, type RunState, type ToolCall } from "./run-state";

interface RunCardOptions {
  header: string;
  /** How the turn can be ended. */
  stopHint: string;
  /** Turns names into mentions. */
  mention?(text: string): string;
}

type Element = Record<string, unknown>;

const MOST_BYTES = 28_000;
/** Of the text there is room for, and of all that stands around it. */
const SHARES = [1, 0.6, 0.3, 0.1];
/**
 * Characters, parts, calls and characters. All but `reason` shrink with the share: at 0.1 there
 * are 150 characters of thoughts, 4 parts and 3 calls in a group.
 */
const MOST = { thoughts: 1500, groups: 40, callsInGroup: 30, reason: 2000 };
const markdown = (content: string, more: Element = {}): Element => ({ tag: "markdown", content, ...more });
const small = (content: string) => markdown(content, { text_size: "notation" });

/** As much as the platform takes. `isWhole` when that is all that the agent has said. */
export function runCard(state: RunState, options: RunCardOptions): { card: object; isWhole: boolean } {
  const isTaken = (share: number) => Buffer.byteLength(JSON.stringify(drawCard(state, options, share))) <= MOST_BYTES;
  // Shares are tried from the largest down and the first that fits wins. If none does, 0.1 is
  // taken all the same.
  const share = SHARES.find(isTaken) ?? SHARES.at(-1)!;
  // isWhole speaks of the agent's words alone. Shortened thoughts or calls left out of a panel do
  // not make it false.
  return { card: drawCard(state, options, share), isWhole: blocksIn(state, share).isWhole };
}

function drawCard(state: RunState, options: RunCardOptions, share: number): object {
  const { status } = state;
  const isRunning = status === "running";
  const template = isRunning ? "blue" : status === "error" ? "red" : "default";
  return {
    schema: "2.0",
    config: { streaming_mode: isRunning, summary: { content: summaryOf(state) } },
    header: { title: { tag: "plain_text", content: options.header }, template },
    body: { elements: elementsOf(state, options, share) },
  };
}

function elementsOf(state: RunState, { stopHint, mention = (text) => text }: RunCardOptions, share: number): Element[] {
  const { steps, status, errorMsg } = state;
  const isRunning = status === "running";
  const thoughts = steps.map(({ thinking }) => thinking).join("");
  // forCard runs before mention, since it escapes every "<at" outside code and would undo tags
  // that mention had put in.
  const blocks = blocksIn(state, share).blocks.map((block) =>
    typeof block === "string" ? markdown(mention(forCard(block))) : toolPanel(block, state, share),
  );
  const elements = [
    ...(thoughts.trim() ? [thinkingPanel(thoughts, isRunning && footerOf(state) === "thinking", share)] : []),
    ...blocks,
  ];
  if (status === "interrupted") elements.push(small("_已被中断_"));
  if (status === "error" && errorMsg) elements.push(markdown(`Agent 失败：${forCard(errorMsg.slice(0, MOST.reason))}`));
  // Thoughts or tool calls alone are enough to keep this sentence away, because their panels are
  // already among the elements.
  if (status === "done" && elements.length === 0) elements.push(markdown("_（Agent 未返回内容）_"));
  return [...elements, ...(isRunning ? [small(nowIn(state)), small(stopHint)] : [small(finalLine(state))])];
}

type Block = string | ToolCall[];

/** Texts, and runs of tool calls. What there is no room for at the beginning gives way to the newest, and leaves a mark. */
function blocksIn({ steps, status }: RunState, share: number): { blocks: Block[]; isWhole: boolean } {
  // Counted in characters and spent from the newest block backwards.
  let room = MOST_IN_CARD * share;
  const blocks: Block[] = [];
  let isWhole = true;
  // Take texts of 300, 600 and 500 characters, oldest first, a running turn and a share of 0.1, so
  // 800 of room. The 500 stand whole, the 600 give their last 300 after "…", and the 300 become a
  // bare "…". In an ended turn the 600 would give their first 300 instead.
  for (const block of withOldestTogether(groupedBlocks(steps), MOST.groups * share).toReversed()) {
    // Groups of calls cost no room and always stay. Texts that follow each other without room
    // share one mark.
    if (typeof block !== "string" || block.length <= room) blocks.unshift(block);
    // A finished answer that is too long follows whole, so here its beginning says what it is about.
    else if (room > 0) blocks.unshift(status === "running" ? `…${block.slice(-room)}` : `${block.slice(0, room)}…`);
    else if (isWhole || blocks[0] !== "…") blocks.unshift("…");
    if (typeof block !== "string") continue;
    if (block.length > room) isWhole = false;
    room = Math.max(0, room - block.length);
  }
  return { blocks, isWhole };
}

function groupedBlocks(steps: RunState["steps"]): Block[] {
  const groups: Block[] = [];
  // Calls in a row make one group even across steps. A blank text is skipped and does not part
  // them: call, blank, call gives one group of two.
  for (const block of steps.flatMap(({ blocks }) => blocks)) {
    const last = groups.at(-1);
    if (typeof block === "string") {
      if (block.trim()) groups.push(block.trim());
    } else if (Array.isArray(last)) last.push(block);
    else groups.push([block]);
  }
  return groups;
}

/** A card has room for so many parts: of a long run the oldest words stand in one, and their calls in another. */
function withOldestTogether(blocks: Block[], most: number): Block[] {
  if (blocks.length <= most) return blocks;
  // With 60 blocks and 24 allowed, the newest 22 stay and the oldest 38 become at most two. `most`
  // has to be above 2, or slice would no longer count from the end; the smallest share gives 4.
  const newest = blocks.slice(2 - most);
  const oldest = blocks.slice(0, 2 - most);
  const words = oldest.filter((block) => typeof block === "string").join("\n\n");
  // When the oldest hold no words or no calls, that part is empty and is dropped here.
  return [words, oldest.filter((block) => typeof block !== "string").flat(), ...newest].filter(
    ({ length }) => length > 0,
  );
}

function thinkingPanel(thoughts: string, isActive: boolean, share: number): Element {
  const most = MOST.thoughts * share;
  // The end is kept, so a running turn shows its latest thoughts.
  const shown = thoughts.length > most ? `…${thoughts.slice(-most)}` : thoughts;
  return panel(isActive ? "正在思考…" : "思考过程", "grey", small(forCard(shown)));
}

function toolPanel(calls: readonly ToolCall[], { results, status }: RunState, share: number): Element {
  const title = `**${calls.length} 个工具调用${status === "running" ? "" : "（已结束）"}**`;
  const shown = calls.slice(-MOST.callsInGroup * share);
  const lines = shown.map((call) => {
    // Three cases: undefined has no result yet, true has failed, false went well. A call without a
    // result shows ⏳ during the turn and ⏹️ after it.
    const hasFailed = results.get(call.id);
    const mark = hasFailed === undefined ? (status === "running" ? "⏳" : "⏹️") : hasFailed ? "❌" : "✅";
    const about = aboutCall(call.input);
    return `- ${mark} ${call.name}${about && `: ${forCard(about)}`}`;
  });
  const left = calls.length - shown.length;
  return panel(title, "blue", small([...(left > 0 ? [`- …前面还有 ${left} 个`] : []), ...lines].join("\n")));
}

const panel = (title: string, colour: string, content: Element): Element => ({
  tag: "collapsible_panel",
  expanded: false,
  header: { title: { tag: "markdown", content: title } },
  border: { color: colour, corner_radius: "5px" },
  vertical_spacing: "8px",
  padding: "8px 8px 8px 8px",
  elements: [content],
});

function aboutCall(input: unknown): string {
  // The order decides: the first of these that holds a string is shown, so a call with both
  // command and description shows its command.
  const names = ["command", "file_path", "path", "pattern", "url", "query", "description"];
  const said = isRecord(input) ? names.map((name) => input[name]).find((value) => typeof value === "string") : "";
  // Line ends become spaces because each call is a single line of a list.
  return (said ?? "").replace(/\s+/g, " ").slice(0, 80);
}

function footerOf(state: RunState): "thinking" | "streaming" | "tool_running" {
  const blocks = state.steps.at(-1)?.blocks ?? [];
  // A call without a result goes before text, even when it belongs to an earlier step. Text counts
  // only in the last step, so a new step that has only thoughts shows thinking again.
  if (runningCall(state)) return "tool_running";
  return blocks.some((block) => typeof block === "string" && block.trim()) ? "streaming" : "thinking";
}
const runningCall = (state: RunState) => callsOf(state).findLast(({ id }) => !state.results.has(id));

function nowIn(state: RunState): string {
  // All three texts are built before one is chosen, so runningCall may find nothing here. The `?.`
  // covers that.
  const texts = {
    thinking: "正在思考",
    streaming: "正在输出",
    tool_running: `正在调用 \`${runningCall(state)?.name}\``,
  };
  return texts[footerOf(state)];
}

function summaryOf(state: RunState): string {
  const ends = { interrupted: "已中断", error: "出错", done: "已完成" };
  if (state.status !== "running") return ends[state.status];
  return { thinking: "思考中", streaming: "正在输出", tool_running: "正在调用工具" }[footerOf(state)];
}

function finalLine({ meta: { durationMs, inputTokens, outputTokens, model } }: RunState): string {
  // One known count is enough to show both, with 0 for the other: 1500 ms and 7 input tokens give
  // "1.5s  ·  7↑ 0↓ tokens".
  const isCounted = inputTokens !== undefined || outputTokens !== undefined;
  const parts = [
    durationMs !== undefined && `${(durationMs / 1000).toFixed(1)}s`,
    isCounted && `${inputTokens ?? 0}↑ ${outputTokens ?? 0}↓ tokens`,
    model,
  ];
  return parts.filter(Boolean).join("  ·  ") || "_已完成_";
}
