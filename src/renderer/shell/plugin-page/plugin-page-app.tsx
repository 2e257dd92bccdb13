import { X } from "lucide-react";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { IconButton } from "../../ui/icon-button";
import { PluginFrame } from "../../views/plugins/plugin-frame";
import { draggingWindow } from "../dragging-window";
import { announcePageReady } from "../entry/boot-sheet";
import { SpecialWindow } from "../entry/special-window";

/** One page of a plugin and nothing else: in a small window, or where nobody sees it and agents use its tools. */
export function PluginPageApp() {
  const wanted = new URLSearchParams(location.search);
  const title = wanted.get("title") ?? "";
  const isFloating = wanted.get("surface") === "floating";
  const isFrameless = isFloating && wanted.get("frame") !== "system";
  useEffect(() => {
    document.title = title;
    announcePageReady();
  }, [title]);
  const page = (
    <main className={`flex h-full flex-col bg-card text-foreground ${isFrameless ? "border border-border" : ""}`}>
      {isFrameless && <Header title={title} moves={wanted.get("moves") !== "no"} />}
      <div className="min-h-0 flex-1">
        <PluginFrame
          pluginId={wanted.get("plugin") ?? ""}
          pageId={wanted.get("page") ?? ""}
          title={title}
          surface={isFloating ? "floating" : "tool"}
        />
      </div>
    </main>
  );
  return isFloating ? <SpecialWindow>{page}</SpecialWindow> : page;
}

/** The header is ours, so that nobody has to live with a window that its plugin will not close. */
function Header({ title, moves }: { title: string; moves: boolean }) {
  return (
    <header
      {...(moves && draggingWindow())}
      className="flex h-7 shrink-0 items-center gap-2 pr-0.5 pl-2.5 text-caption text-muted-foreground select-none"
    >
      <span className="one-line min-w-0 flex-1">{title}</span>
      <IconButton size="small" label="关闭" icon={<X />} onClick={() => void desktopAPI.windowClose()} />
    </header>
  );
}
