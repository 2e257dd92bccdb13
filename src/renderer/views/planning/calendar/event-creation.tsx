/*
 * Holds the draft of a new event in a dialog and stores it when somebody confirms, or when the
 * guard for unsaved edits calls for a save. Both ways go through `write`, which creates the event
 * and then puts the answer into the shared list; only the dialog's own way calls `onClose`
 * afterwards.
 */
import type { PlanningCalendarEvent } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { UnsavedEditsGuard } from "../../../controls/unsaved-edits-guard";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { calendarEventsAtom } from "../../../state/planning/planning-lists";
import { FormDialog } from "../../../ui/form-dialog";
import { inputOf, newEventDraft, useEventDraft } from "./event-draft";
import { CalendarEventFields } from "./event-fields";

interface EventCreationProps {
  start?: number | undefined;
  end?: number | undefined;
  onClose(): void;
}

export const byStart = (one: PlanningCalendarEvent, other: PlanningCalendarEvent) => one.startAt - other.startAt;

export function EventCreation({ start, end, onClose }: EventCreationProps) {
  // `start` and `end` count only at mounting; later values do not reach the draft.
  const [written, setDraft] = useState(() => newEventDraft(start, end));
  const draft = useEventDraft(written);
  const setEvents = useSetAtom(calendarEventsAtom);
  async function write(): Promise<boolean> {
    const event = await desktopAPI.createCalendarEvent(inputOf(draft));
    // An entry with the same id is dropped first, so the event stands there once even if the list
    // already had it.
    setEvents((all) => [...all.filter(({ id }) => id !== event.id), event].sort(byStart));
    toast.success("已创建日程");
    return true;
  }
  const create = useAction("创建日程失败", async () => {
    await write();
    onClose();
  });
  function confirm(): void {
    // Equal times pass: 9:00 to 9:00 is accepted, 9:00 to 8:59 is not.
    if (draft.endAt < draft.startAt) toast.error("结束时间不能早于开始时间");
    else create.run();
  }
  return (
    <>
      <FormDialog
        isOpen
        title="新建日程"
        onClose={onClose}
        submitLabel="创建"
        canSubmit={draft.title.trim() !== ""}
        isBusy={create.isBusy}
        onSubmit={confirm}
      >
        <CalendarEventFields draft={draft} onChange={setDraft} />
      </FormDialog>
      <UnsavedEditsGuard
        isDirty={Boolean(draft.title || draft.notes)}
        isSaving={create.isBusy}
        save={write}
        discard={onClose}
      />
    </>
  );
}
