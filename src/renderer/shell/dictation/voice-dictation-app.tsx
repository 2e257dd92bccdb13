/*
 * Draws the dictation window and connects it to the host. Calls from the host and clicks on the
 * buttons both go to one dictation object, which answers by setting a new view of status, message
 * and text. Everything drawn follows from that view: the icon, the hint, the buttons offered and,
 * through useWindowHeight, the height of the window.
 */
import { globalShortcutKeys } from "@riziro/shared/global-shortcuts";
import { Check, CircleAlert, Copy, Mic, X } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { keyText } from "../../lib/key-text";
import { useAction } from "../../lib/use-action";
import { useAppSetting } from "../../state/settings/app-settings";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { Spinner } from "../../ui/spinner";
import { draggingWindow } from "../dragging-window";
import { announcePageReady } from "../entry/boot-sheet";
import { createDictation, type DictationView } from "./dictation";
import { createMicrophone } from "./microphone";
import { useWindowHeight } from "./use-window-height";

/** The small window that listens. It never has the keyboard, which stays where the person writes. */
export function VoiceDictationApp() {
  const [view, setView] = useState<DictationView>({ status: "idle", message: "", text: "" });
  // Made once, although every new view draws the component again. createMicrophone begins to
  // prepare an audio context as soon as it is called, and a new dictation would also make the
  // effect below end the old one and subscribe again.
  const dictation = useMemo(() => createDictation(desktopAPI, createMicrophone(), setView), []);
  const { panel, tellMove } = useWindowHeight(view);
  const copy = useAction("没能复制", () => navigator.clipboard.writeText(view.text));

  useEffect(() => {
    document.title = "语音输入";
    announcePageReady();
    const releases = [
      desktopAPI.onVoiceDictationShown(() => void dictation.start()),
      desktopAPI.onVoiceDictationToggleStop(dictation.stop),
      desktopAPI.onVoiceDictationTranscript(dictation.hearText),
      desktopAPI.onVoiceDictationState(dictation.hearState),
    ];
    // The subscriptions are released first, then the dictation is ended.
    return () => {
      for (const release of releases) release();
      dictation.end();
    };
  }, [dictation]);

  // Words already heard outlast an error. With them the error state offers copying, trying again
  // and writing; without them, only trying again. The close button's label then also says that
  // closing gives the words up.
  const isWithWords = view.text !== "";
  return (
    <main ref={panel} className="flex h-full flex-col border border-border bg-card px-4 py-3">
      <header {...draggingWindow(tellMove)} className="flex shrink-0 cursor-move items-center gap-2 pb-2">
        <StatusIcon status={view.status} />
        <p role="status" className="min-w-0 flex-1 text-control font-medium wrap-anywhere">
          {view.message || "语音输入"}
        </p>
        <IconButton size="small" label={isWithWords ? "放弃并关闭" : "关闭"} icon={<X />} onClick={dictation.hide} />
      </header>
      <p
        role="group"
        aria-label="听到的话"
        className="riziro-scroll-region min-h-[34px] shrink-0 overflow-y-auto text-reading whitespace-pre-wrap wrap-anywhere select-text"
      >
        {view.text}
      </p>
      <footer className="mt-auto flex shrink-0 items-center justify-between gap-3 pt-2">
        <Hint status={view.status} isWithWords={isWithWords} />
        <div className="flex shrink-0 gap-2">
          {view.status === "error" && isWithWords && (
            <Button icon={<Copy />} isBusy={copy.isBusy} onClick={copy.run}>
              复制
            </Button>
          )}
          {view.status === "error" && <Button onClick={dictation.tryAgain}>重试</Button>}
          {(view.status === "recording" || (view.status === "error" && isWithWords)) && (
            <Button kind="primary" onClick={dictation.stop}>
              {view.status === "error" ? "写入" : "完成"}
            </Button>
          )}
        </div>
      </footer>
    </main>
  );
}

function StatusIcon({ status }: Pick<DictationView, "status">) {
  // Handled before the table, which therefore needs an entry for just the four remaining statuses;
  // the type check reports a status that has none.
  if (status === "finishing") return <Spinner />;
  const [Icon, tone] = {
    idle: [Mic, "text-muted-foreground"] as const,
    recording: [Mic, "text-danger animate-pulse motion-reduce:animate-none"] as const,
    error: [CircleAlert, "text-danger"] as const,
    done: [Check, "text-success"] as const,
  }[status];
  return <Icon aria-hidden className={`size-4 shrink-0 ${tone}`} />;
}

function Hint({ status, isWithWords }: { status: DictationView["status"]; isWithWords: boolean }) {
  const { "voice-dictation": own } = useAppSetting("shortcutAccelerators") ?? {};
  // Only a missing entry means the default keys. Any other empty value counts as the person's
  // choice to have no shortcut, and the hints then name no keys.
  const keys = own === undefined ? globalShortcutKeys["voice-dictation"].other : own;
  const press = keys ? `再按一次 ${keyText(keys)} ` : "";
  // `press` ends in a blank and is empty without a shortcut, so each sentence must also read well
  // without it. An error with words gives “听到的话还在，再按一次 … 写入” with keys and just “听到的话还在” without;
  // an error with neither words nor keys gives no hint.
  const hint = {
    idle: "",
    done: "",
    finishing: "麦克风已关闭",
    recording: press ? `${press}完成` : "说完后点“完成”",
    error: isWithWords ? `听到的话还在${press && `，${press}写入`}` : press && `${press}重试`,
  }[status];
  return <p className="min-w-0 text-caption text-muted-foreground">{hint}</p>;
}
