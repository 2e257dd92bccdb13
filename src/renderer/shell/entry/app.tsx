import { useStore } from "jotai";
import { useEffect, useRef, useState } from "react";
import { followAppSettings } from "../../state/settings/app-settings";
import { desktopAPI } from "../../lib/desktop-api";
import { Spinner } from "../../ui/spinner";
import { announcePageReady } from "./boot-sheet";
import { MainLayout } from "./main-layout";

/** What an app window shows. Once the host has answered, it tells the host and the boot sheet that the page is ready. */
export function App() {
  const store = useStore();
  const [isLoading, setIsLoading] = useState(true);
  const renders = useRef(0);

  useEffect(() => {
    renders.current++;
    if (renders.current > 1) {
      console.warn(`[FLASH-DEBUG] App re-render #${renders.current}, isLoading/showOnboarding may have changed`);
    }
  });

  useEffect(() => followAppSettings(store), [store]);

  useEffect(() => {
    desktopAPI
      .getSettings()
      .catch((error: unknown) => console.error("[App] 初始化失败:", error))
      .finally(() => setIsLoading(false));
  }, []);

  useEffect(() => {
    if (isLoading) return;
    desktopAPI.notifyRendererReady();
    announcePageReady();
  }, [isLoading]);

  if (isLoading) {
    return (
      <div className="flex h-full animate-appear-late flex-col items-center justify-center gap-3 text-muted-foreground">
        <Spinner />
        正在初始化...
      </div>
    );
  }
  return <MainLayout />;
}
