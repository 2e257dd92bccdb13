import { isDictationReady } from "@riziro/shared/global-shortcuts";
import { useSetAtom } from "jotai";
import { Mic } from "lucide-react";
import type { ComponentProps } from "react";
import { desktopAPI } from "../lib/desktop-api";
import { failureText } from "../lib/failure-text";
import { toast } from "../lib/toast";
import { useShortcut } from "../state/keys";
import { useAppSetting } from "../state/settings/app-settings";
import { askSpeechAccessAtom } from "../state/settings/settings-dialog";
import { IconButton } from "../ui/icon-button";

export const useVoiceInputEnabled = () => useAppSetting("voiceDictation")?.enabled === true;

function toggleDictation(): void {
  desktopAPI.composer.voice.toggle().catch((error: unknown) => {
    console.error("[语音输入] 唤起浮窗失败:", error);
    toast.error("唤起语音输入失败", { description: failureText(error) });
  });
}

/** The keys of dictation, where the system has not given them to the host: those never reach a page. */
export function useDictationKeys(): void {
  const isActive = isDictationReady({ voiceDictation: useAppSetting("voiceDictation") });
  // Fields in dialogs are dictated to as well.
  useShortcut("voice-dictation", toggleDictation, { exclusive: true, isActive });
}

/** Begins a dictation for the place where the caret is, and ends it. */
export function VoiceInputButton(props: Pick<ComponentProps<typeof IconButton>, "tooltipSide">) {
  const voiceDictation = useAppSetting("voiceDictation");
  const askAccess = useSetAtom(askSpeechAccessAtom);
  function toggle(): void {
    if (isDictationReady({ voiceDictation })) toggleDictation();
    else askAccess();
  }
  return (
    <IconButton
      {...props}
      label="语音输入"
      icon={<Mic />}
      // The caret stays in the text.
      onMouseDown={(event) => event.preventDefault()}
      onClick={toggle}
    />
  );
}
