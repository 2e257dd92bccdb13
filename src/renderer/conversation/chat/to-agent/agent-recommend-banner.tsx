/*
 * Offers to continue a conversation in Agent mode, with the reason and the prompt taken from a
 * recommendation held in one shared atom. chat-listeners passes tool activities to
 * noteRecommendation; the banner reads the atom, shows it in the matching conversation once no
 * reply is running, and clears it on closing or after a successful move.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { ArrowRight, Sparkles, X } from "lucide-react";
import { useAction } from "../../../lib/use-action";
import { focusHome } from "../../../state/keys";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { chatStateOf } from "../state/chat-state";
import { moveToAgent } from "./move-to-agent";
import { agentRecommendationAtom } from "./recommendation";

export function AgentRecommendBanner({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const [recommendation, setRecommendation] = useAtom(agentRecommendationAtom);
  // The reply that is still being written would be left behind.
  const isReplying = useAtomValue(chatStateOf(conversationId).isReplying);
  // The recommendation goes only when moveToAgent answers that it worked; otherwise the banner
  // stays and the button can be pressed again.
  const move = useAction("切换到 Agent 模式失败", async (prompt: string) => {
    if (await moveToAgent(store, conversationId, prompt)) setRecommendation(null);
  });
  // Stands after all the hooks, which React needs in the same order on each render. A
  // recommendation for another conversation is hidden here, not cleared.
  if (recommendation?.conversationId !== conversationId || isReplying) return null;

  function close(): void {
    setRecommendation(null);
    // The close button disappears together with the banner, so the focus needs a new place.
    focusHome();
  }
  return (
    <div className="chat-column shrink-0 pb-2">
      <section
        aria-label="推荐使用 Agent 模式"
        className="animate-appear rounded-lg border border-primary/20 bg-primary-soft py-2.5 pr-2.5 pl-4 text-control"
      >
        <header className="flex items-center gap-2">
          <Sparkles aria-hidden className="size-4 text-primary" />
          <h2 className="flex-1 font-medium">推荐使用 Agent 模式</h2>
          <IconButton size="small" label="关闭 Agent 模式推荐" icon={<X />} onClick={close} />
        </header>
        <div className="mt-1 flex items-end gap-4 pl-6">
          <p className="max-h-[20vh] min-w-0 flex-1 self-start overflow-y-auto wrap-anywhere text-muted-foreground select-text">
            {recommendation.reason}
          </p>
          <Button
            kind="primary"
            icon={<ArrowRight />}
            isBusy={move.isBusy}
            onClick={() => move.run(recommendation.suggestedPrompt)}
          >
            {move.isBusy ? "切换中..." : "切换到 Agent 模式"}
          </Button>
        </div>
      </section>
    </div>
  );
}
