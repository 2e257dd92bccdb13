/*
 * Offers to continue a long session in a new one, and shows progress while the handoff is being
 * made. SessionHandoffCard checks the setting and the dismissal, and Offer then weighs the number
 * of turns and how full the context is. Progress is read from a shared atom, so a card mounted
 * again during the handoff still shows it.
 */
import { useAtomValue, useStore } from "jotai";
import { MessageSquareShare, X } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { agentStateOf } from "../../../state/agents";
import { useAppSetting } from "../../../state/settings/app-settings";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { Spinner } from "../../../ui/spinner";
import { dismissHandoff, handingOffSessionsAtom, handOff, handoffDismissedSessionsAtom } from "./hand-off";
import { handoffReason } from "./suggestion";

/** Above the input of a session that has grown long: the offer to go on in a fresh one. */
export function SessionHandoffCard({ sessionId }: { sessionId: string }) {
  // A value of 0 turns the offer off.
  const suggestAfter = useAppSetting("handoffSuggestTurnCount");
  const isDismissed = useAtomValue(handoffDismissedSessionsAtom).has(sessionId);
  return (
    suggestAfter > 0 && !isDismissed && <Offer key={sessionId} sessionId={sessionId} suggestAfter={suggestAfter} />
  );
}

function Offer({ sessionId, suggestAfter }: { sessionId: string; suggestAfter: number }) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  const isBusy = useAtomValue(state.isBusy);
  const isHandingOff = useAtomValue(handingOffSessionsAtom).has(sessionId);
  // Usage may be missing, in which case the tokens count as 0 and the window is undefined.
  const { inputTokens = 0, contextWindow } = useAtomValue(state.contextUsage) ?? {};
  // With 50,000 tokens in a window of 200,000 the ratio is 0.25. An unknown or zero window gives
  // 0, which avoids dividing by it.
  const contextRatio = contextWindow ? inputTokens / contextWindow : 0;
  const reason = handoffReason({ turnCount: useTurnCount(sessionId), suggestAfter, contextRatio });
  // A handoff under way keeps the card visible even if the session is busy or the reason has gone.
  // The return stands after all the hooks, because their order must be the same on each render.
  if (!isHandingOff && (isBusy || !reason)) return null;

  return (
    <div
      role="status"
      className="mx-2 mt-2 flex cursor-default items-center gap-2.5 rounded-md bg-primary-soft py-2 pr-1.5 pl-3 text-control"
    >
      <span className="flex shrink-0 text-primary *:size-4">
        {isHandingOff ? <Spinner /> : <MessageSquareShare aria-hidden />}
      </span>
      <div className="min-w-0 flex-1">
        <p className="font-medium">{isHandingOff ? "正在撰写交接文档…" : "建议开个新会话继续"}</p>
        <p className="text-caption text-muted-foreground">
          {isHandingOff ? "生成完成会自动切到新会话，旧会话保持原样" : `${reason}，新会话会带上交接文档`}
        </p>
      </div>
      <Button size="small" disabled={isHandingOff} onClick={() => void handOff(store, sessionId)}>
        新开会话
      </Button>
      <IconButton
        size="small"
        label="不再提示"
        tooltip="本次不再提示（可在设置里关闭该功能）"
        icon={<X />}
        disabled={isHandingOff}
        onClick={() => dismissHandoff(store, sessionId)}
      />
    </div>
  );
}

/** The page holds only the end of a history, so the host counts. */
function useTurnCount(sessionId: string): number {
  // The total is not the count of turns; it serves as a signal in the effect's dependencies, so
  // the turns are counted again when it changes.
  const storedLines = useAtomValue(agentStateOf(sessionId).history)?.total;
  // Stays 0 until the first answer, and a failed read keeps the last count and just logs a
  // warning.
  const [count, setCount] = useState(0);
  useEffect(() => {
    // An answer that arrives after the session or the total has changed is dropped, so a slow
    // earlier request cannot overwrite a newer count.
    let isCurrent = true;
    desktopAPI.getAgentNavigationIndex(sessionId).then(
      (entries) => isCurrent && setCount(entries.filter(({ role }) => role === "user").length),
      (error: unknown) => console.warn("[会话交接] 读取会话轮数失败:", error),
    );
    return () => void (isCurrent = false);
  }, [sessionId, storedLines]);
  return count;
}
