/**
 * An agent's page, in a frame whose origin and policy let it reach nothing. It speaks with us only in messages that are
 * checked (`frame-messages.ts`). What such a frame refuses and pages are used to, `frame-abilities.ts` does without any
 * right.
 */
import type { ViewState } from "@riziro/shared/charts";
import type { ShownVisualization, VisualizationObject } from "@riziro/shared/messages";
import { bringsOwnColours, defaultTheme } from "@riziro/shared/visualization-pages";
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { failureText } from "../../lib/failure-text";
import { hearFrame } from "../../lib/hear-frame";
import { whenWaited } from "../../lib/when-waited";
import { markEnded, markRunning } from "./ended-badly";
import { isValidFrameMessage, type VisualizationFrameIdentity } from "./frame-messages";
import { useKeptFocus } from "./keep-focus";
import { usePageLook } from "./page-look";
import { validateVisualizationState } from "./view-state";

const longestStartMs = 20_000;

export interface VisualizationViewProps {
  content: ShownVisualization;
  state: ViewState;
  onState(state: ViewState): void;
  onQuote(object: VisualizationObject): void;
  onHeight(height: number): void;
  /** A person does something in it. */
  onInteraction(): void;
  onError(message: string): void;
}

/** A page of an agent, in a frame that reaches nothing: neither our page nor any network. */
export function VisualizationFrame(props: VisualizationViewProps) {
  const { record, html } = props.content;
  // Another page gets another frame, and what the one before still says is nobody's.
  const identity = useMemo(
    (): VisualizationFrameIdentity => ({
      token: crypto.randomUUID(),
      generation: crypto.randomUUID(),
      revision: record.revision,
    }),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- a new one whenever these change
    [record.id, record.revision, html],
  );
  return <Frame key={identity.token} {...props} identity={identity} />;
}

function Frame({
  content,
  state,
  identity,
  onState,
  onQuote,
  onHeight,
  onInteraction,
  onError,
}: VisualizationViewProps & { identity: VisualizationFrameIdentity }) {
  const { record, html, frameUrl } = content;
  const frame = useRef<HTMLIFrameElement>(null);
  useKeptFocus(frame);
  const pageLook = usePageLook();
  const look = useMemo(
    () => (bringsOwnColours(html) ? { ...pageLook, theme: defaultTheme } : pageLook),
    [html, pageLook],
  );
  const isReady = useRef(false);
  /** A frame that has drawn nothing yet is white. */
  const [isDrawn, setIsDrawn] = useState(false);
  /** As JSON: what the frame has now. */
  const known = useRef("");

  const tell = (message: object) => frame.current?.contentWindow?.postMessage({ ...identity, ...message }, "*");
  function tellState(next: ViewState) {
    try {
      const copy = validateVisualizationState(next);
      const text = JSON.stringify(copy);
      if (text === known.current) return;
      known.current = text;
      tell({ type: "state", state: copy });
    } catch (error) {
      onError(failureText(error) || "Visualization state is invalid");
    }
  }

  const runningKey = `${record.id}@${record.revision}`;
  const isHarmful = useRef(false);
  useEffect(() => {
    const end = () => markEnded(runningKey, { isHarmful: isHarmful.current });
    window.addEventListener("pagehide", end);
    return () => {
      window.removeEventListener("pagehide", end);
      end();
    };
  }, [runningKey]);

  const hasBegun = useRef(false);
  /** The frame has loaded its empty page. It gets its document once: a page that loads itself anew stays empty. */
  async function begin() {
    if (hasBegun.current) return;
    hasBegun.current = true;
    try {
      await markRunning(runningKey);
      // This module brings the typesetter of formulas, which few sessions need.
      const { buildVisualizationDocument } = await import("./frame-document");
      frame.current?.contentWindow?.postMessage(buildVisualizationDocument(content, identity, look), "*");
    } catch (error) {
      onError(failureText(error) || "Visualization HTML is invalid");
    }
  }

  const hear = useEffectEvent((data: unknown) => {
    if (data === "waiting") return void begin();
    if (!isValidFrameMessage(data)) return;
    if (data.token !== identity.token || data.generation !== identity.generation) return;
    if (data.revision !== identity.revision) return;
    switch (data.type) {
      case "ready":
        if (isReady.current) return;
        isReady.current = true;
        setIsDrawn(true);
        return tellState(state);
      case "state": {
        const text = JSON.stringify(data.state);
        if (!isReady.current || text === known.current) return;
        known.current = text;
        return onState(data.state);
      }
      case "selection": {
        const object = record.objects.find(({ id }) => id === data.objectId);
        return object ? onQuote(object) : onError("Visualization selection references an unknown object");
      }
      case "resize":
        return onHeight(data.height);
      case "interaction":
        return onInteraction();
      case "error":
        return onError(data.message);
      case "notice":
      case "theme":
    }
  });
  const drop = useEffectEvent(() => {
    isHarmful.current = true;
    // At once: behind its messages React would never have its turn.
    flushSync(() => onError("这个视图不停地发送消息，已被停止"));
  });
  useEffect(
    () =>
      hearFrame({
        frame: () => frame.current?.contentWindow,
        hear: (data) => hear(data),
        flooded: () => drop(),
      }),
    [],
  );
  // Nobody tells when its script never ends, or has tried to lead the frame elsewhere.
  const giveUp = useEffectEvent(() => isReady.current || onError("交互视图没有响应"));
  useEffect(() => whenWaited(longestStartMs, () => giveUp()), []);
  const followState = useEffectEvent(() => isReady.current && tellState(state));
  useEffect(() => void followState(), [state]);
  const followLook = useEffectEvent(() => hasBegun.current && tell({ type: "theme", ...look }));
  useEffect(() => void followLook(), [look]);

  return (
    <iframe
      ref={frame}
      src={frameUrl}
      title={record.title}
      name={`riziro-visualization:${record.id}`}
      sandbox="allow-scripts"
      // The frame gets the keyboard when a person clicks in it or tabs to it, never by itself.
      allow="focus-without-user-activation 'none'"
      referrerPolicy="no-referrer"
      scrolling="no"
      className={`block size-full border-0 ${isDrawn ? "" : "opacity-0"}`}
    />
  );
}
