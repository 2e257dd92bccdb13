import { useEffect } from "react";
import { PluginFrame } from "../../views/plugins/plugin-frame";
import { announcePageReady } from "../entry/boot-sheet";

/** One page of a plugin and nothing else. Where nobody sees it, agents use its tools. */
export function PluginPageApp() {
  const wanted = new URLSearchParams(location.search);
  useEffect(announcePageReady, []);
  return (
    <main className="h-full bg-card text-foreground">
      <PluginFrame
        pluginId={wanted.get("plugin") ?? ""}
        pageId={wanted.get("page") ?? ""}
        title={wanted.get("title") ?? ""}
        surface={wanted.get("surface") === "floating" ? "floating" : "tool"}
      />
    </main>
  );
}
