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
  const [shown, setShown] = useState<{ view?: PluginView; failure?: string }>({});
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
    // It has other rights now, or is another version of itself.
    const release = desktopAPI.onPluginViewEnded((id) => id === opened?.id && tryAgain());
    return () => {
      isWanted = false;
      release();
      if (opened) void desktopAPI.closePluginView(opened.id);
    };
  }, [pluginId, pageId, surface, sessionId, attempt]);

  const { view, failure } = shown;
  useEffect(() => (failure === undefined ? undefined : desktopAPI.onPluginsChanged(tryAgain)), [failure]);

  if (failure !== undefined) return <StatusNotice message={failure} onRetry={tryAgain} />;
  // At once: behind its messages React would never have its turn.
  const stop = () => flushSync(() => setShown({ failure: "这个插件页面不停地发送消息，已被停止" }));
  return view && <Frame key={view.id} view={view} title={title} onFlooded={stop} />;
}

function Frame({ view, title, onFlooded }: { view: PluginView; title: string; onFlooded(): void }) {
  const frame = useRef<HTMLIFrameElement>(null);
  const flooded = useEffectEvent(onFlooded);
  // Before it has loaded: its first script asks already.
  useEffect(() => serveFrame(frame.current!, view, () => flooded()), [view]);
  return (
    <iframe
      ref={frame}
      src={view.address}
      aria-label={title}
      // Its origin is its own, and reaches nothing of ours.
      sandbox="allow-scripts allow-same-origin allow-forms"
      // It gets the keyboard when a person clicks in it or tabs to it, never by itself.
      allow="focus-without-user-activation 'none'"
      referrerPolicy="no-referrer"
      className="block size-full border-0"
    />
  );
}
