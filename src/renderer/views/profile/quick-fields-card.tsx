/*
 * Lists the quick fields as rows that save themselves when they are left. A row shows the stored
 * value until somebody types; from then on its own text wins, until a save has gone through and
 * the stored value takes over again. Saves of a row pass through a queue of its own, and `state`
 * tells the user how the last one went.
 */
import { Check } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../lib/failure-text";
import { createLatestValueQueue } from "../../lib/latest-value-queue";
import { useLastSave } from "../../state/core-target/leave-target";
import { Spinner } from "../../ui/spinner";
import { TextField } from "../../ui/text-field";
import { ProfileCard } from "./profile-card";
import { MOST_CHARACTERS, quickFields, type QuickField } from "./quick-fields";

type SaveState = "idle" | "saving" | "saved" | "error";

interface ProfileQuickFieldsProps {
  /** What is stored, by the field's key. */
  values: ReadonlyMap<string, string>;
  /** Resolves once the value is stored and stands in `values`. */
  onSave(field: QuickField, value: string): Promise<void>;
}

export function ProfileQuickFields({ values, onSave }: ProfileQuickFieldsProps) {
  return (
    <ProfileCard id="profile-quick-fields" title="让 Agent 从一开始就更懂你" description="离开输入框时自动保存。">
      <div className="grid gap-x-6 gap-y-4 px-5 pt-1 pb-5 @2xl:grid-cols-2">
        {quickFields.map((field, place) => (
          <Row
            key={field.key}
            field={field}
            isFirst={place === 0}
            stored={values.get(field.key) ?? ""}
            onSave={(value) => onSave(field, value)}
          />
        ))}
      </div>
    </ProfileCard>
  );
}

interface RowProps {
  field: QuickField;
  isFirst: boolean;
  stored: string;
  onSave(value: string): Promise<void>;
}

function Row({ field, isFirst, stored, onSave }: RowProps) {
  /** Null while it shows what is stored. */
  const [typed, setTyped] = useState<string | null>(null);
  const [state, setState] = useState<SaveState>("idle");
  const { key, label, placeholder, icon: Icon } = field;
  const id = `profile-field-${key}`;

  // Made on the first render and kept, so later saves meet the ones still under way. It also keeps
  // the first `onSave`, which therefore mustn't depend on anything that changes between renders.
  const [queue] = useState(() => createLatestValueQueue(onSave));

  // True means that nothing is left to save, false that the save failed. `useLastSave` gets the
  // same function as the field, so both ways of saving follow the same rules.
  async function commit(): Promise<boolean> {
    if (typed === null) return true;
    // Typing the stored value again needs no save, unless an older value is still pending: that
    // one would then be stored after all. With "A" stored and "B" pending, going back to "A" has
    // to be queued too.
    if (typed.trim() === stored && !queue.hasPending()) {
      setTyped(null);
      return true;
    }
    queue.replace(typed);
    setState("saving");
    try {
      await queue.flush();
      // Dropping the typed text is right only now, since `onSave` resolves once the new value
      // stands in `values`; earlier, the field would jump back to the old one for a moment.
      setState("saved");
      // What is being typed by now is saved when the field is left again.
      setTyped((now) => (now === typed ? null : now));
      return true;
    } catch (error) {
      console.error(`[我的画像] 保存“${label}”失败:`, failureText(error));
      // `typed` stays as it is, so the text isn't lost and leaving the field again tries once
      // more.
      setState("error");
      return false;
    }
  }
  useLastSave(commit);
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <div className="flex items-center gap-2 text-control">
        <Icon aria-hidden className="size-4 text-muted-foreground" />
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        <span className="ml-auto flex text-caption">
          <FieldSaveState state={state} />
        </span>
      </div>
      <TextField
        id={id}
        maxLength={MOST_CHARACTERS}
        placeholder={placeholder}
        value={typed ?? stored}
        data-user-profile-primary-action={isFirst || undefined}
        onChange={(text) => {
          setTyped(text);
          // New typing clears "saved" or "error", which spoke of the earlier text, but a save that
          // is running stays visible.
          if (state !== "saving") setState("idle");
        }}
        onSave={() => void commit()}
      />
    </div>
  );
}

/**
 * An error is announced as an alert, progress and success as a status; idle takes no place at all.
 */
function FieldSaveState({ state }: { state: SaveState }) {
  const look = "flex items-center gap-1 text-muted-foreground *:size-3.5";
  if (state === "idle") return null;
  if (state === "error") {
    return (
      <span role="alert" className="text-danger">
        保存失败，重试
      </span>
    );
  }
  return (
    <span role="status" className={look}>
      {state === "saving" ? <Spinner /> : <Check aria-hidden />}
      {state === "saving" ? "保存中" : "已保存"}
    </span>
  );
}
