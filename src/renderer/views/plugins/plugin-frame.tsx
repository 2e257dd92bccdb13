import type { PluginView, PluginViewInstance } from "@riziro/shared/messages";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { StatusNotice } from "../../ui/status-notice";
import { serveFrame } from "./serve-frame";

interface PluginFrameProps {
  pluginId: string;
  pageId: string;
  title: string;
  surface: PluginViewInstance["kind"];
  /** The session to which its tab belongs. */
  sessionId?: string | undefined;
}

/** Another one after each reload, by which the host knows that all frames of before are gone. */
const pageLoad = crypto.randomUUID();

/** A page of a plugin: in a tab, in a small window, or where agents use its tools and nobody sees it. */
export function PluginFrame({ pluginId, pageId, title, surface, sessionId }: PluginFrameProps) {
  const [shown, setShown] = useState<{ view?: PluginView; failure?: string; isStopped?: boolean }>({});
  const [attempt, setAttempt] = useState(0);
  const tryAgain = () => setAttempt((count) => count + 1);

  useEffect(() => {
    const instance: PluginViewInstance =
      surface === "tab" ? { kind: surface, ...(sessionId && { sessionId }) } : { kind: surface };
    let isWanted = true;
    let opened: PluginView | undefined;
    desktopAPI.openPluginView(pluginId, pageId, instance, pageLoad).then(
      (view) => {
        if (!isWanted) return void desktopAPI.closePluginView(view.id);
        opened = view;
        setShown({ view });
      },
      (error: unknown) => isWanted && setShown({ failure: failureText(error) }),
    );
    return () => {
      isWanted = false;
      if (opened) void desktopAPI.closePluginView(opened.id);
    };
  }, [pluginId, pageId, surface, sessionId, attempt]);

  const { view, failure, isStopped = false } = shown;
  const mayComeBack = failure !== undefined && !isStopped;
  useEffect(() => (mayComeBack ? desktopAPI.onPluginsChanged(tryAgain) : undefined), [mayComeBack]);

  if (failure !== undefined) return <StatusNotice message={failure} onRetry={tryAgain} />;
  if (!view) return null;
  /** Only the person lets it begin again. */
  function stop(reason: string): void {
    console.error(`[插件] ${reason}: ${pluginId}/${pageId}`);
    // At once: behind the messages of a page React would never have its turn.
    flushSync(() => setShown({ failure: reason, isStopped: true }));
    void desktopAPI.closePluginView(view!.id);
  }
  return <Frame key={view.id} view={view} title={title} onEnded={tryAgain} onStopped={stop} />;
}

interface FrameProps {
  view: PluginView;
  title: string;
  /** The plugin has other rights now, or is another version of itself. */
  onEnded(): void;
  onStopped(reason: string): void;
}

function Frame({ view, title, onEnded, onStopped }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const ended = useEffectEvent(onEnded);
  const stopped = useEffectEvent(onStopped);
  useEffect(() => {
    // Before it has loaded: its first script asks already.
    const endService = serveFrame(frame.current!, view, (reason) => stopped(reason));
    const release = desktopAPI.onPluginViewEnded((id) => id === view.id && ended());
    return () => {
      endService();
      release();
    };
  }, [view]);
  return (
    <iframe
      ref={frame}
      src={view.address}
      aria-label={title}
      // The plugin's origin is its own, and reaches nothing of ours.
      sandbox="allow-scripts allow-same-origin allow-forms allow-downloads"
      // The frame gets the keyboard when a person clicks in it or tabs to it, never by itself, and copies only then
      // too.
      allow="focus-without-user-activation 'none'; clipboard-write"
      referrerPolicy="no-referrer"
      className="block size-full border-0"
    />
  );
}
