/*
 * Edits one stored event in a drawer and hands its draft to `useSelfSaving`, which calls `save`.
 * `written` is what the form holds, `base` the draft and version from the last load or save, and
 * their difference tells whether anything is unsaved. A version in the list other than that of
 * `base` is taken over if nothing is unsaved; otherwise it marks a conflict, which holds back
 * saving until somebody reloads.
 */
import type { PlanningCalendarEvent } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { connectionAtom } from "../../../state/core-target/core-target-atoms";
import { useLastSave } from "../../../state/core-target/leave-target";
import { calendarEventsAtom } from "../../../state/planning/planning-lists";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { SavedAsTyped } from "../../../ui/saving-keys";
import { PlanningDrawer } from "../planning-drawer";
import { useSelfSaving } from "../use-self-saving";
import { byStart } from "./event-creation";
import { draftOf, inputOf, isComplete, useEventDraft, type CalendarEventDraft } from "./event-draft";
import { CalendarEventFields } from "./event-fields";

const SAVE_DELAY_MS = 600;
/**
 * Compared with the text of a failed save to recognise a conflict, so the two must match to the
 * letter.
 */
const CONFLICT = "日程已被其他窗口修改，请重新加载后再试";

interface CalendarEventEditorProps {
  /** As the window's list has it. Give the editor the event's id as its key. */
  event: PlanningCalendarEvent;
  onDelete(): void;
  onClose(): void;
}

/** Details of an event. Every change is saved by itself, and never over that of another window. */
export function CalendarEventEditor({ event, onDelete, onClose }: CalendarEventEditorProps) {
  const setEvents = useSetAtom(calendarEventsAtom);
  const [written, setDraft] = useState(() => draftOf(event));
  /** What the next save is based upon. */
  const [base, setBase] = useState(() => ({ draft: draftOf(event), updatedAt: event.updatedAt }));
  const draft = useEventDraft(written);
  const isAway = useAtomValue(connectionAtom) === null;
  const [isLeaving, setIsLeaving] = useState(false);
  const isChanged = JSON.stringify(draft) !== JSON.stringify(useEventDraft(base.draft));
  const [hasConflict, setHasConflict] = useState(false);
  const isWhole = isChanged && !hasConflict && isComplete(draft);
  const { commit, isSaving, hasFailed } = useSelfSaving({
    value: draft,
    isReady: isWhole,
    delayMs: SAVE_DELAY_MS,
    save,
  });

  function adopt(newest: PlanningCalendarEvent): void {
    const its = draftOf(newest);
    setDraft(its);
    setBase({ draft: its, updatedAt: newest.updatedAt });
    setHasConflict(false);
  }
  // Another window has changed it.
  if (event.updatedAt !== base.updatedAt && !isSaving && !hasConflict) {
    // This runs while rendering. Either branch makes the condition above false, by the conflict or
    // by equal versions, so the renders come to an end.
    if (isChanged) setHasConflict(true);
    else adopt(event);
  }

  /** Known as soon as it is stored: the editor may have gone by then, with more to save. */
  const basedOn = useRef(base.updatedAt);
  // Brings the ref along after `adopt` has set a new base.
  useEffect(() => void (basedOn.current = base.updatedAt), [base]);
  async function save(its: CalendarEventDraft): Promise<void> {
    try {
      const saved = await desktopAPI.updateCalendarEvent({
        ...inputOf(its),
        id: event.id,
        expectedUpdatedAt: basedOn.current,
      });
      if (!saved) throw new Error("日程不存在");
      basedOn.current = saved.updatedAt;
      // The base becomes the draft that was sent, not the present one: what was typed during the
      // save still differs from it and remains to be saved.
      setBase({ draft: its, updatedAt: saved.updatedAt });
      setEvents((all) => all.map((each) => (each.id === saved.id ? saved : each)).sort(byStart));
    } catch (error) {
      if (failureText(error) === CONFLICT) setHasConflict(true);
      else console.error("[日程] 保存失败:", error);
      // Thrown again so that the caller sees the save as failed.
      throw error;
    }
  }
  const isGivenUp = useRef(false);
  // Answers true when nothing is fit to be saved or the edits were given up; otherwise the answer
  // is that of a last `commit`.
  useLastSave(async () => !isWhole || isGivenUp.current || commit());

  // The first case that holds is shown, so the order counts: a conflict hides a save under way,
  // and an incomplete draft hides an earlier failure.
  const state = hasConflict
    ? "此日程已在其他窗口更新"
    : isSaving
      ? "正在自动保存…"
      : !isComplete(draft)
        ? "请补全有效标题和时间"
        : hasFailed
          ? "保存失败，请继续编辑后重试"
          : isAway && isChanged
            ? "连上后自动保存"
            : "已自动保存";
  return (
    <PlanningDrawer
      label="日程详情"
      onClose={() => (isChanged ? setIsLeaving(true) : onClose())}
      footer={
        <>
          <Button kind="quiet" tone="danger" onClick={onDelete}>
            删除
          </Button>
          <span className="ml-auto text-caption text-muted-foreground">编辑后自动保存</span>
        </>
      }
    >
      <p role="status" className="flex items-center gap-2 text-caption text-muted-foreground">
        {state}
        {hasConflict && (
          <Button size="small" kind="quiet" onClick={() => adopt(event)}>
            重新加载
          </Button>
        )}
      </p>
      <SavedAsTyped value>
        <CalendarEventFields draft={draft} onChange={setDraft} />
      </SavedAsTyped>
      <Confirmation
        isOpen={isLeaving}
        title="有未保存的日程修改，确定关闭吗？"
        description="刚才的修改还没有保存。"
        confirmLabel="关闭"
        onConfirm={() => {
          // Set before closing, so that the last save finds it and does not store what somebody
          // has just chosen to drop.
          isGivenUp.current = true;
          onClose();
        }}
        onCancel={() => setIsLeaving(false)}
      />
    </PlanningDrawer>
  );
}
