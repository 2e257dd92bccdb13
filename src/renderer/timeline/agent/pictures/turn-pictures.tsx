/*
 * Shows the pictures of one turn from two sources: the generation records in PicturesContext,
 * found by the id of the call that ordered them, and the results of send_local_image calls. The
 * steps are first flattened with those of sub-agents, so that both sources cover them too.
 * Finished pictures share one gallery, running ones get a line with a clock, and failures wait for
 * the end of the turn. The order of the flattened steps decides which record counts as later.
 */
import type { ImageGenerationRecord } from "@riziro/shared/messages";
import { CircleAlert } from "lucide-react";
import { use, useMemo } from "react";
import { AgentPictures, type ShownAttachment } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { Spinner } from "../../../ui/spinner";
import { Tooltip } from "../../../ui/tooltip";
import { toolImageOf } from "../model/tool-calls";
import type { TurnStep } from "../model/turn-steps";
import { useClock } from "../run/use-clock";
import { PicturesContext } from "./use-pictures";

interface TurnPicturesProps {
  steps: readonly TurnStep[];
  /**
   * Holds back the failures: until the turn is over, the agent may still order the same prompt
   * again.
   */
  hasEnded: boolean;
}

/** The steps of a turn with those of its sub-agents. */
const withInnerSteps = (steps: readonly TurnStep[]): TurnStep[] =>
  steps.flatMap((step) => (step.type === "tool" ? [step, ...withInnerSteps(step.steps)] : [step]));

/** What a turn has drawn, what it is drawing, and in the end what it could not draw. */
export function TurnPictures({ steps: ownSteps, hasEnded }: TurnPicturesProps) {
  const pictures = use(PicturesContext);
  const steps = useMemo(() => withInnerSteps(ownSteps), [ownSteps]);
  const sent = useMemo(() => steps.flatMap(sentPictureIn), [steps]);
  // Stands below the hooks, which must run on every render. The map covers the whole session, so a
  // filled one does not mean that this turn has pictures.
  if (pictures.size === 0 && sent.length === 0) return null;
  // Follows the order of the steps, not that of the map; calls without a record drop out.
  const ordered = steps.flatMap((step) => (step.type === "tool" && pictures.get(step.call.id)) || []);
  const made = [...ordered.flatMap(({ image }) => image ?? []), ...sent];
  // The index is that of `ordered`, so only records behind this one are compared. If a prompt
  // fails, another succeeds and the first is ordered again, the early failure is left out; if the
  // second try fails too, that one alone is listed.
  const isGivenUp = ({ status, prompt }: ImageGenerationRecord, index: number) =>
    status === "failed" && !ordered.slice(index + 1).some((later) => later.prompt === prompt);
  return (
    <>
      {made.length > 0 && (
        <div className="my-1.5">
          <AgentPictures pictures={made} />
        </div>
      )}
      {ordered
        .filter(({ status }) => status === "requesting" || status === "saving")
        .map((card) => (
          <ImageGenerationProgress key={card.id} card={card} />
        ))}
      {hasEnded && ordered.filter(isGivenUp).map((card) => <FailedPicture key={card.id} card={card} />)}
    </>
  );
}

/** The host has answered with the copy that it keeps for the reply. */
function sentPictureIn(step: TurnStep): (ShownAttachment & { caption: string })[] {
  if (step.type !== "tool" || step.call.toolName !== "send_local_image" || step.call.isError) return [];
  try {
    // A call that still runs has no result and is read as an empty object, which gives no picture.
    const { image } = JSON.parse(step.call.result ?? "{}") as { image?: unknown };
    return toolImageOf(image).map((picture) => ({ ...picture, caption: picture.filename }));
  } catch {
    // A result that is not JSON counts as no picture, since an error here would break the drawing
    // of the turn.
    return [];
  }
}

/**
 * The keys are the values of `reference.kind` in a record.
 */
const modes = { last_generated: "编辑上一张图", paths: "参考图编辑", none: "文本生图" };

function ImageGenerationProgress({ card }: { card: ImageGenerationRecord }) {
  // A clock that is behind createdAt would give a negative number, so the count begins at 0. A
  // difference of 12,900 ms shows as 12.
  const seconds = Math.max(0, Math.floor((useClock() - card.createdAt) / 1000));
  const stop = useAction("图片没有停止", () => desktopAPI.stopImageRetry(card.sessionId, card.id));
  // A size such as "1024x1536" becomes "1024×1536".
  const size = card.size === "auto" ? "自动尺寸" : card.size.replace("x", "×");
  return (
    <div role="status" className="flex h-8 min-w-0 items-center gap-2 text-control text-muted-foreground">
      <span className="flex shrink-0 *:size-4">
        <Spinner />
      </span>
      <span className="shrink-0 text-foreground">{card.status === "saving" ? "正在保存图片" : "正在生成图片"}</span>
      <Tooltip text={card.prompt}>
        <span className="one-line min-w-0 flex-1">{card.prompt}</span>
      </Tooltip>
      <span aria-live="off" className="shrink-0 tabular-nums">
        {modes[card.reference.kind]} · {size} · {seconds} 秒
      </span>
      {card.retryOf && card.status === "requesting" && (
        <Button size="small" isBusy={stop.isBusy} onClick={stop.run}>
          停止
        </Button>
      )}
    </div>
  );
}

function FailedPicture({ card }: { card: ImageGenerationRecord }) {
  // Nothing is set here after the retry; what is shown changes when the records in the context do.
  const retry = useAction("图片无法重试", async () => {
    await desktopAPI.retryImageGeneration(card.sessionId, card.id);
  });
  return (
    <div role="status" className="flex min-w-0 items-start gap-2 py-1.5 text-control text-muted-foreground">
      <CircleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-warning" />
      <div className="min-w-0 flex-1">
        <Tooltip text={card.prompt}>
          <p className="truncate">
            <span className="mr-2 text-foreground">图片没有生成</span>
            {card.prompt}
          </p>
        </Tooltip>
        <p className="wrap-anywhere">{card.error}</p>
      </div>
      <Button size="small" isBusy={retry.isBusy} onClick={retry.run}>
        重试
      </Button>
    </div>
  );
}
