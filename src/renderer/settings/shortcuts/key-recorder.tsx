/*
 * Records one shortcut's keys in a settings row and hands them to the parent to be saved. A phase
 * decides whether the row shows a single button or the recording panel, and `enter` moves it on
 * together with the captured keys. While recording, listeners on the window take the key events,
 * and their handlers move the phase on. Keys go out through `save`, whose answer decides whether
 * the row returns to idle or keeps them. The parent hears through `onActivity` when the row
 * becomes active and when it is idle again.
 */
import { useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { recordedKeys, shortcuts, shortcutWith, suspendShortcuts, type ShortcutId } from "../../state/keys";
import { Button } from "../../ui/button";
import { takesEscape } from "../../ui/escape-key";
import { keyText } from "../../lib/key-text";
import { isMac } from "../../lib/platform";
import { useSurroundingRow } from "../../ui/field";

interface KeyRecorderProps {
  id: ShortcutId;
  /** Null is a shortcut without keys. */
  keys: string | null;
  isDisabled: boolean;
  /** Answers whether the keys hold now. Null takes them away. */
  save(id: ShortcutId, keys: string | null): Promise<boolean>;
  /** The row records, holds keys that are not saved, or saves them. */
  onActivity(isActive: boolean): void;
}

/**
 * "recording" also covers a combination that is only partly pressed; "recorded" is a complete one
 * that is not saved yet.
 */
type Phase = "idle" | "recording" | "recorded" | "saving";

export function KeyRecorder({ id, keys, isDisabled, save, onActivity }: KeyRecorderProps) {
  const [phase, setPhase] = useState<Phase>("idle");
  const [captured, setCaptured] = useState("");
  // Looked up for complete keys only, so a half-pressed combination does not flash a conflict.
  const conflict = phase === "recorded" || phase === "saving" ? shortcutWith(captured, id) : undefined;
  const row = useSurroundingRow();
  const keysId = useId();
  const button = useRef<HTMLButtonElement>(null);
  const nextStep = useRef<HTMLButtonElement>(null);

  function enter(next: Phase, nextKeys = ""): void {
    setPhase(next);
    setCaptured(nextKeys);
    // Reports only crossings of the idle border: recording to recorded is silent, recorded to idle
    // reports false. After the wait in `confirm`, `phase` is still the one from before saving,
    // which was not idle either, so the end is reported.
    if ((next === "idle") !== (phase === "idle")) onActivity(next !== "idle");
  }

  const onPress = useEffectEvent((event: KeyboardEvent) => {
    // Blocked before the checks below, so that ignored events such as repeats do not act on the
    // page either.
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.isComposing || event.repeat) return;
    if (event.key === "Escape") return enter("idle");
    const pressed = recordedKeys(event, isMac());
    enter(pressed.isPartial ? "recording" : "recorded", pressed.keys);
  });
  const onRelease = useEffectEvent((event: KeyboardEvent) => {
    // The flags tell what is still down after this release. With two modifiers captured, letting
    // go of one changes nothing; letting go of the last records the pair, while a single modifier
    // without a "+" is dropped.
    const isHeld = event.metaKey || event.ctrlKey || event.shiftKey || event.altKey;
    // One modifier alone is pressed all the time.
    if (!isHeld && captured)
      enter(captured.includes("+") ? "recorded" : "recording", captured.includes("+") ? captured : "");
  });

  const isRecording = phase === "recording";
  // Hangs on `isRecording` alone: partial presses change the captured keys without new listeners,
  // and the effect events still read the latest state. The cleanup also runs on unmount, so the
  // app's shortcuts do not stay suspended.
  useEffect(() => {
    if (!isRecording) return;
    const resume = suspendShortcuts();
    const [press, release] = [(event: KeyboardEvent) => onPress(event), (event: KeyboardEvent) => onRelease(event)];
    window.addEventListener("keydown", press, true);
    window.addEventListener("keyup", release, true);
    return () => {
      resume();
      window.removeEventListener("keydown", press, true);
      window.removeEventListener("keyup", release, true);
    };
  }, [isRecording]);

  // With each phase the button that had the focus goes.
  const shownPhase = useRef(phase);
  // The first render finds both phases equal and takes no focus. On "recorded" the focus goes to
  // save, or to recording again where the keys conflict.
  useEffect(() => {
    if (phase === shownPhase.current) return;
    shownPhase.current = phase;
    if (phase === "idle") button.current?.focus();
    if (phase === "recorded") nextStep.current?.focus();
  }, [phase]);

  // Sets the phase directly, because `enter` would empty the captured keys that a failed save must
  // keep. A failed removal has no keys to retry and goes back to idle.
  async function confirm(next: string | null): Promise<void> {
    setPhase("saving");
    const isSaved = await save(id, next);
    // Keys that could not be saved stay, to be tried again.
    if (isSaved || next === null) enter("idle");
    else setPhase("recorded");
  }

  if (phase === "idle") {
    return (
      <Button
        ref={button}
        aria-label={`录制 ${id} 的快捷键`}
        // The label stands for all that the button shows, and names no keys.
        aria-describedby={`${row?.labelId} ${keysId}`}
        title={keys ? "点击自定义快捷键" : "点击录制新快捷键"}
        disabled={isDisabled}
        onClick={() => enter("recording")}
      >
        <span id={keysId} className={keys ? "font-mono" : "text-muted-foreground"}>
          {keys ? keyText(keys) : "已禁用"}
        </span>
      </Button>
    );
  }
  return (
    <div
      aria-live="polite"
      aria-busy={phase === "saving"}
      {...takesEscape}
      // Also once the keys are recorded it ends only the recording, and not the settings.
      onKeyDown={({ key }) => key === "Escape" && phase === "recorded" && enter("idle")}
      className="flex items-center gap-2"
    >
      <span
        className={`rounded-md px-2.5 py-1 text-control ${conflict ? "bg-danger-soft text-danger" : "bg-primary-soft text-primary"}`}
      >
        {conflict
          ? `${keyText(captured)} 与「${shortcuts[conflict].name}」冲突`
          : captured === ""
            ? "请按下快捷键..."
            : keyText(captured) + (isRecording ? " + ..." : "")}
      </span>
      {(conflict || phase === "recorded") && (
        <Button ref={conflict && nextStep} disabled={phase !== "recorded"} onClick={() => enter("recording")}>
          重录
        </Button>
      )}
      {keys && captured === "" && (
        <Button disabled={phase === "saving"} onClick={() => void confirm(null)}>
          停用
        </Button>
      )}
      <Button disabled={phase === "saving"} onClick={() => enter("idle")}>
        取消
      </Button>
      <Button
        ref={conflict ? undefined : nextStep}
        kind="primary"
        isBusy={phase === "saving"}
        disabled={phase === "recording" || conflict !== undefined}
        onClick={() => void confirm(captured)}
      >
        {phase === "saving" ? "保存中" : "保存"}
      </Button>
    </div>
  );
}
