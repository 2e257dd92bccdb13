/*
 * Shows one revision of a chart or page, from loading through running to quoting a part of it.
 * Content, saved state and the note of a bad end are loaded together once the card has come near;
 * then a chart is drawn natively and a page waits for a live frame. Both views get the same props
 * and report back through them. State and height go into shared atoms under one key, and the state
 * also goes to disk after a short pause.
 */
import { chartHeight, type ViewState } from "@riziro/shared/charts";
import type { VisualizationObject, VisualizationRecord } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { Download, Play, Quote } from "lucide-react";
import { lazy, memo, Suspense, useCallback, useRef, useState, type ComponentProps, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { addToComposer } from "../../state/agents";
import { useLastSave } from "../../state/core-target/leave-target";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { StatusNotice } from "../../ui/status-notice";
import { useOptionalConversationScroll } from "../scroller/conversation";
import { useHasComeNear } from "../scroller/use-is-near";
import { hasEndedBadly } from "./ended-badly";
import { keep, keyOf, visualizationHeightsAtom, visualizationViewStatesAtom } from "./kept-views";
import { useLiveFrame } from "./live-frames";
import { VisualizationFrame, type VisualizationViewProps } from "./visualization-frame";

const NativeVisualizationChart = lazy(() => import("./native-chart"));

const saveAfterMs = 250;

interface VisualizationCardProps {
  record: VisualizationRecord;
  /** Of the session that shows it. */
  sessionId?: string;
}

/** A chart or a page with which an agent has answered. */
export const VisualizationCard = memo(function VisualizationCard({
  record,
  sessionId = record.sessionId,
}: VisualizationCardProps) {
  const { id, revision, title } = record;
  // The revision is part of the key, so a new revision starts with neither the height nor the
  // choices of the one before.
  const key = keyOf({ sessionId, id, revision });
  const card = useRef<HTMLElement>(null);
  const store = useStore();
  const isNear = useHasComeNear(card);
  const [changed, setChanged] = useState<ViewState>();
  // Read once, when the card mounts: a card that comes back takes its last measured height at once
  // instead of growing again.
  const [measured, setMeasured] = useState(() => store.get(visualizationHeightsAtom)[key]);
  const height = measured ?? heightAtFirst(record);
  const scroll = useOptionalConversationScroll();
  const [failure, setFailure] = useState<string>();
  const [selected, setSelected] = useState<VisualizationObject>();
  // Charts run in no frame, so they never ask for one of the live places.
  const { isLive, want } = useLiveFrame(card, isNear && record.format !== "chart");
  const saveState = useSavedState(sessionId, id, revision);

  const load = useCallback(async () => {
    // A card that has not come near asks the host for nothing; its body then shows the loading
    // notice at the expected height.
    if (!isNear) return null;
    const wanted = { sessionId, id, revision };
    // One rejection fails the whole load, so a page never starts without its saved state or
    // without knowing how it last ended.
    const [content, saved, isSuspect] = await Promise.all([
      inWords("加载可视化失败", desktopAPI.readVisualization(wanted)),
      inWords("恢复可视化状态失败", desktopAPI.readVisualizationViewState(wanted)),
      hasEndedBadly(`${id}@${revision}`),
    ]);
    // The person's last change may not have reached the disk yet.
    return { content, state: store.get(visualizationViewStatesAtom)[keyOf(wanted)] ?? saved, isSuspect };
  }, [isNear, store, sessionId, id, revision]);
  const { value: loaded, failure: loadFailure, reload } = useHostData("可视化", load);
  // A failure that the view itself reports is shown before one from loading.
  const problem = failure ?? loadFailure;
  const [isTrusted, setIsTrusted] = useState(false);

  const exporting = useAction("导出失败", async () => {
    // The export call gets only ids, not the state, so a choice still waiting for its pause has to
    // be written first.
    await saveState.now();
    const name = await desktopAPI.exportVisualization({ sessionId, id, revision });
    if (name) toast.success(`已导出：${name}`);
  });
  // Three places, three needs: React state redraws now, the atom serves a card that mounts again
  // before the disk has caught up, and the delayed save outlives the window.
  const changeState = (next: ViewState) => {
    setChanged(next);
    keep(store, visualizationViewStatesAtom, key, next);
    saveState.soon(next);
  };
  const changeHeight = (next: number) => {
    setMeasured(next);
    keep(store, visualizationHeightsAtom, key, next);
  };
  /** What the person works with does not move away under their hand. */
  function stayHere() {
    const region = scroll?.scrollRef.current;
    // A conversation that fits its region has nothing to scroll, so it is not paused.
    if (region && region.scrollHeight > region.clientHeight) scroll.pause();
  }
  function quote() {
    // The passage names the record's place inside its own session, so a card shown in another
    // session cannot quote. The button is disabled by the same test.
    if (!selected || sessionId !== record.sessionId) return;
    // An object without a text of its own is quoted by its label: { id: "p", label: "May" } gives
    // the text "May".
    const { id: objectId, label, text = label } = selected;
    const place = { id, revision, objectId };
    const passage = { sourceType: "visualization" as const, label: `${title} · ${label}`, text, visualization: place };
    addToComposer(store, sessionId, { quote: passage });
    setSelected(undefined);
  }

  const view: VisualizationViewProps | undefined = loaded
    ? {
        content: loaded.content,
        state: changed ?? loaded.state,
        onState: changeState,
        onQuote: setSelected,
        onHeight: changeHeight,
        onInteraction: stayHere,
        onError: setFailure,
      }
    : undefined;
  /** Keeps the place of what is to come, or has gone away. */
  const standIn = (doing: ReactNode, minHeight?: number) => (
    <div className="px-3.5 py-3" style={{ minHeight }}>
      {record.format === "chart" && <h3 className="font-semibold wrap-anywhere">{title}</h3>}
      <p className="mb-2 text-control wrap-anywhere text-muted-foreground [h3+&]:mt-1">{record.summary}</p>
      {doing}
    </div>
  );
  function body() {
    // Problems come before everything else, so an error from a running frame takes the frame away
    // and leaves a retry in its place.
    if (problem) {
      const retry = () => {
        setFailure(undefined);
        // Pressing retry counts as consent, so a page held back for its bad end runs without a
        // second question.
        setIsTrusted(true);
        reload();
      };
      return standIn(notice({ message: problem, retryLabel: "重新加载", onRetry: retry }));
    }
    if (!view) return standIn(notice({ isLoading: true, message: "正在加载交互视图…" }), height);
    const { chart } = view.content.record;
    if (chart) {
      return (
        <Suspense fallback={standIn(notice({ isLoading: true, message: "正在加载图表…" }), height)}>
          <NativeVisualizationChart spec={chart} {...view} />
        </Suspense>
      );
    }
    // Only a bad end holds a page back, and only until the person starts it or retries; the
    // consent is lost when the card unmounts.
    const isHeldBack = loaded?.isSuspect === true && !isTrusted;
    if (!isLive || isHeldBack) {
      const start = () => {
        // Both are needed: consent alone leaves the page without a live frame, and a frame alone
        // leaves it held back.
        setIsTrusted(true);
        want();
      };
      // Uses the measured height, not the first guess: a page that has never run takes only the
      // room of its summary and button, while one that has run keeps its place.
      return standIn(
        <>
          {isHeldBack && <p className="mb-2 text-control">它上次没有正常结束，所以没有自动运行。</p>}
          <Button size="small" icon={<Play />} onClick={start}>
            显示交互视图
          </Button>
        </>,
        measured,
      );
    }
    // The iframe fills its parent, so this wrapper alone gives it a height. A resize message comes
    // back through changeHeight and lands here.
    return (
      <div style={{ height }}>
        <VisualizationFrame {...view} />
      </div>
    );
  }
  return (
    <section
      ref={card}
      data-visualization-id={id}
      aria-label={title}
      className="my-2 overflow-clip rounded-md border border-border bg-field"
    >
      <header className="flex h-8.5 items-center gap-2 border-b border-border bg-field-hover pr-1 pl-3.5 text-caption text-muted-foreground">
        <span className="one-line min-w-0 flex-1">{record.format === "chart" ? "图表" : title}</span>
        <IconButton
          size="small"
          label="导出 HTML"
          icon={<Download />}
          isBusy={exporting.isBusy}
          onClick={() => exporting.run()}
        />
      </header>
      {body()}
      {selected && (
        <footer className="flex min-h-10 items-center gap-2 border-t border-border py-1 pr-1.5 pl-3.5 text-control">
          <span className="one-line min-w-0 flex-1">已选中：{selected.label}</span>
          <Button size="small" icon={<Quote />} disabled={sessionId !== record.sessionId} onClick={quote}>
            引用到会话
          </Button>
        </footer>
      )}
    </section>
  );
});

const notice = (told: ComponentProps<typeof StatusNotice>) => (
  <div className="-mx-4">
    <StatusNotice {...told} />
  </div>
);

/** A chart stands between its words and its data. */
const heightAtFirst = ({ chart }: VisualizationRecord) => (chart ? chartHeight(chart) + 120 : 240);

/**
 * Success passes through untouched; a rejection becomes an Error with a text fit to show, with the
 * given words to fall back on.
 */
const inWords = <Value,>(failure: string, answer: Promise<Value>): Promise<Value> =>
  answer.catch((error: unknown) => {
    throw new Error(failureText(error, failure));
  });

/** Writes down the last of a quick row of choices, and what is left when the card or its window goes. */
function useSavedState(sessionId: string, id: string, revision: string) {
  // The waiting save is a closure over the ids it was made with, so it is written under those even
  // if the props have changed since.
  const pending = useRef<() => Promise<void>>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  async function now() {
    clearTimeout(timer.current);
    const save = pending.current;
    // Emptied before the wait, so a second call does not write the same state twice, and a choice
    // made during the save is not wiped out when it ends.
    pending.current = undefined;
    await save?.();
  }
  useLastSave(async () => {
    await now();
    return true;
  });
  return {
    now,
    soon(state: ViewState) {
      clearTimeout(timer.current);
      // A failed save is logged and goes no further, so now() does not reject for it and an export
      // still runs.
      pending.current = async () => {
        try {
          await desktopAPI.saveVisualizationViewState({ sessionId, id, revision, state });
        } catch (error) {
          console.error("[可视化] 保存视图状态失败:", error);
        }
      };
      // Each choice starts the pause anew: changes at 0, 100 and 200 ms give one save at about 450
      // ms, with the last state.
      timer.current = setTimeout(() => void now(), saveAfterMs);
    },
  };
}
