/*
 * Opens an office file in a reader that is bound to one element, and hands the state of loading to
 * the view. One effect makes a reader for each kind; a second opens the file in it and aborts its
 * earlier run when the file, its revision or the request changes. For a PPTX that a request names,
 * it also compares the revision on disk before and after loading, sends one receipt, and offers
 * the deck until `withdraw` takes it back.
 */
import { useSetAtom, useStore } from "jotai";
import { useCallback, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { remembered } from "../../../lib/remembered";
import { offerShownDeck } from "../../../state/previews/shown-decks";
import type { PreviewViewProps } from "../preview-view";
import { sendReceipt, type FormalPreview } from "./formal-preview";
import { createOfficeReader, type OfficeReader, type OfficeState } from "./office-reader";
import type { OfficeKind, OfficeViewer } from "./office-viewer";

/** Of each kind the scale that the person has chosen last; without one, documents fit the width. */
const scalesAtom = remembered<Partial<Record<OfficeKind, number | null>>>("riziro-office-scales", {});

/** A version that was read while it was being written is damaged; the next one comes within this time. */
const patienceMs = 1500;

/**
 * `source` is set before the reader opens the file and stays through a failure, while `viewer` is
 * then dropped.
 */
interface Loading {
  status: "loading" | "ready" | "error";
  failure: string;
  source: string;
  viewer: OfficeViewer | null;
}

/** Shows the file in `place`, whenever it has changed anew. */
export function useOfficeDocument(kind: OfficeKind, { filePath, access, revision, requested }: PreviewViewProps) {
  const place = useRef<HTMLDivElement>(null);
  const store = useStore();
  const setScales = useSetAtom(scalesAtom);
  const requestId = requested?.requestId;
  const requestedRevision = requested?.revision;
  const [reader, setReader] = useState<OfficeReader>();
  const [state, setState] = useState<OfficeState>();
  const [loading, setLoading] = useState<Loading>({ status: "loading", failure: "", source: "", viewer: null });
  const [attempt, setAttempt] = useState(0);
  // The request that has had its receipt. Later runs for the same id, after a new revision or a
  // reload, send no second one. As a ref it starts no effect when it changes.
  const answered = useRef<string>(undefined);
  // Takes back the deck on offer. It is called before another is offered, after a failure and when
  // the reader ends, so that no offer outlives its viewer.
  const withdraw = useRef<() => void>(undefined);

  // Has to keep its identity: the effect that makes the reader depends on it, and would make a new
  // one each time it changed.
  const fail = useCallback((error: unknown, awaited?: FormalPreview) => {
    withdraw.current?.();
    const failure = failureText(error, "Office 文件解析失败");
    setLoading((before) => ({ ...before, status: "error", failure, viewer: null }));
    if (awaited) sendReceipt(awaited, { status: "error", error: failure });
  }, []);

  // The scale is read from the store once, not subscribed to. Otherwise each zoom, which writes to
  // the same atom, would end the reader and begin another.
  useEffect(() => {
    const created = createOfficeReader(place.current!, kind, store.get(scalesAtom)[kind] ?? null, {
      changed: setState,
      failed: fail,
      scaleChosen: (scale) => setScales((scales) => ({ ...scales, [kind]: scale })),
    });
    setReader(created);
    return () => {
      withdraw.current?.();
      created.end();
    };
  }, [kind, store, setScales, fail]);

  useEffect(() => {
    if (!reader) return;
    const run = new AbortController();
    void show(reader, run.signal);
    return () => run.abort();

    async function show(reader: OfficeReader, signal: AbortSignal): Promise<void> {
      const { sessionId } = access;
      const formal =
        kind === "pptx" && sessionId && requestId && requestedRevision
          ? { requestId, sessionId, filePath, revision: requestedRevision }
          : undefined;
      // Only a request without a receipt is strict about revisions. Once it is answered, the same
      // file may change and is simply drawn again.
      const awaited = formal && answered.current !== formal.requestId ? formal : undefined;
      const onDisk = () => desktopAPI.getAgentFilePreviewRevision(filePath, access);
      // A document that is already on view keeps its status while its next version loads.
      if (!reader.isShowing()) setLoading((now) => ({ ...now, status: "loading" }));
      try {
        const before = formal && (await onDisk());
        if (awaited && before !== awaited.revision) {
          throw new Error("正式 PPTX 预览已过期：加载前磁盘 revision 与请求不一致");
        }
        const resolved = await desktopAPI.resolveFilePath(filePath, access);
        signal.throwIfAborted();
        if (!resolved) throw new Error("无法读取 Office 文件");
        setLoading((now) => ({ ...now, source: resolved.url }));
        const viewer = await reader.open(resolved.url, signal);
        const after = formal && (await onDisk());
        signal.throwIfAborted();
        // Equal revisions on both sides of the loading show that the viewer holds what the request
        // named. Where nobody waits for a receipt, a changed file is still shown, but the step
        // below does not offer it.
        if (awaited && after !== before) throw new Error("正式 PPTX 预览已过期：viewer 加载期间磁盘文件发生变化");
        withdraw.current?.();
        if (formal && after === before) withdraw.current = offer(formal, after!, viewer);
        setLoading({ status: "ready", failure: "", source: resolved.url, viewer });
        if (awaited) answer(awaited, viewer);
      } catch (error) {
        // With an older version on view and no receipt due, the failure waits 1500 ms. A new
        // revision within that time aborts this run, and the older version stays. A waiting
        // request hears of its failure at once.
        if (!signal.aborted && reader.isShowing() && !awaited)
          await new Promise((wake) => setTimeout(wake, patienceMs));
        if (signal.aborted) return;
        reader.remove();
        fail(error, awaited);
        // A failure is an answer too. Without a request the earlier id stays.
        answered.current = awaited?.requestId ?? answered.current;
      }
    }

    function answer(awaited: FormalPreview, viewer: OfficeViewer): void {
      answered.current = awaited.requestId;
      const { slideCount } = viewer;
      sendReceipt(awaited, {
        status: "ready",
        slideCount,
        currentSlide: viewer.getPart() + 1,
        scale: viewer.getScale(),
      });
    }
  }, [reader, kind, filePath, access, revision, requestId, requestedRevision, attempt, fail]);

  return { place, reader, state, ...loading, reload: () => setAttempt((count) => count + 1) };
}

/**
 * Slides count from 1 outside and from 0 in the viewer: slide 3 is captured as part 2. Position
 * and scale are functions, so whoever asks gets the present ones. The viewer must have
 * `captureSlide`; the caller comes here only for PPTX.
 */
function offer({ sessionId, filePath }: FormalPreview, revision: string, viewer: OfficeViewer): () => void {
  return offerShownDeck(sessionId, {
    filePath,
    revision,
    slideCount: viewer.slideCount ?? 0,
    currentSlide: () => viewer.getPart() + 1,
    scale: () => viewer.getScale(),
    capture: (slide) => viewer.captureSlide!(slide - 1),
  });
}
