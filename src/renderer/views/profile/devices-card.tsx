/*
 * Lists devices and servers side by side, and lets the person add, rename and delete them. One
 * piece of state says which entry is being edited, so at most one form is open for both lists.
 * Deleting and saving never pass a finished list to onChange, but a function that derives the new
 * list from the one it is given. The form gathers the name and type without an id; save supplies
 * the id and closes the form.
 */
import { Laptop, MonitorSmartphone, Pencil, Plus, Server, Smartphone, Tablet, Trash2, Watch } from "lucide-react";
import { useState, type ReactNode } from "react";
import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { Select } from "../../ui/select";
import { TextField } from "../../ui/text-field";
import { deviceTypes, type DeviceType, type ProfileEntry, type ProfileListKind } from "./documents/profile-list";
import { ProfileCard } from "./profile-card";

/**
 * Has to work from the list it receives, not from the one on screen, which may be older.
 */
type ChangeList = (entries: readonly ProfileEntry[]) => readonly ProfileEntry[];

interface ProfileDevicesCardProps {
  lists: Readonly<Record<ProfileListKind, readonly ProfileEntry[]>>;
  /** Applies the change to the list as it is stored by then. */
  onChange(kind: ProfileListKind, change: ChangeList): Promise<void>;
}

const groups = [
  { kind: "device", title: "设备" },
  { kind: "server", title: "服务器" },
] as const;

/**
 * Typed as a full record, so a new device type without an icon doesn't compile.
 */
const deviceIcons: Record<DeviceType, ReactNode> = {
  computer: <Laptop />,
  phone: <Smartphone />,
  watch: <Watch />,
  tablet: <Tablet />,
  other: <MonitorSmartphone />,
};
/**
 * The options appear in the order of the keys in deviceTypes. The cast is needed because
 * Object.keys returns plain strings.
 */
const typeOptions = (Object.keys(deviceTypes) as DeviceType[]).map((value) => ({ value, label: deviceTypes[value] }));

interface EditedEntry {
  kind: ProfileListKind;
  /**
   * Absent while a new entry is being added.
   */
  entry?: ProfileEntry;
}

export function ProfileDevicesCard({ lists, onChange }: ProfileDevicesCardProps) {
  const [edited, setEdited] = useState<EditedEntry | null>(null);
  // Matches by id, so removing an entry that is already gone changes nothing, and another one of
  // the same name stays.
  const remove = useAction("没能删除", ({ kind, entry }: Required<EditedEntry>) =>
    onChange(kind, (list) => list.filter(({ id }) => id !== entry.id)),
  );
  async function save({ kind, entry }: EditedEntry, next: Omit<ProfileEntry, "id">): Promise<void> {
    // An entry that still exists is replaced in its place and keeps only its id from before. One
    // that has vanished meanwhile is appended under its old id, so the edit isn't lost. A new one
    // gets the kind and the current milliseconds in base 36 as its id.
    await onChange(kind, (list) =>
      entry && list.some(({ id }) => id === entry.id)
        ? list.map((each) => (each.id === entry.id ? { id: each.id, ...next } : each))
        : [...list, { id: entry?.id ?? `${kind}-${Date.now().toString(36)}`, ...next }],
    );
    // Comes after the await: if storing fails, the form stays open with its text.
    setEdited(null);
  }
  return (
    <ProfileCard title="设备与基础设施" description="Agent 知道你手边有什么，就能给出合适的做法。">
      <div className="grid gap-4 px-5 pb-5 @2xl:grid-cols-2">
        {groups.map(({ kind, title }) => (
          <section key={kind} aria-label={title} className="min-w-0">
            <header className="flex h-8 items-center justify-between text-control font-medium">
              {title}
              <IconButton size="small" label={`添加${title}`} icon={<Plus />} onClick={() => setEdited({ kind })} />
            </header>
            {lists[kind].length === 0 && <p className="text-control text-muted-foreground">尚未添加</p>}
            <ul className="-mx-2">
              {lists[kind].map((entry) => (
                <li
                  key={entry.id}
                  className="group/row flex min-h-8 items-center gap-2 rounded-sm px-2 text-control hover:bg-hover"
                >
                  <span className="flex shrink-0 text-muted-foreground *:size-4">
                    {kind === "server" ? <Server /> : deviceIcons[entry.type ?? "computer"]}
                  </span>
                  <span title={entry.name} className="min-w-0 flex-1 truncate">
                    {entry.name}
                  </span>
                  {entry.type && <span className="text-caption text-muted-foreground">{deviceTypes[entry.type]}</span>}
                  <span className="flex opacity-0 transition-opacity group-focus-within/row:opacity-100 group-hover/row:opacity-100 [@media(hover:none)]:opacity-100">
                    <IconButton
                      size="small"
                      label={`编辑${entry.name}`}
                      icon={<Pencil />}
                      onClick={() => setEdited({ kind, entry })}
                    />
                    <IconButton
                      size="small"
                      tone="danger"
                      label={`删除${entry.name}`}
                      icon={<Trash2 />}
                      onClick={() => remove.run({ kind, entry })}
                    />
                  </span>
                </li>
              ))}
            </ul>
          </section>
        ))}
      </div>
      {edited && (
        <EntryForm
          key={edited.entry?.id ?? edited.kind}
          edited={edited}
          onSave={(next) => save(edited, next)}
          onCancel={() => setEdited(null)}
        />
      )}
    </ProfileCard>
  );
}

interface EntryFormProps {
  edited: EditedEntry;
  onSave(next: Omit<ProfileEntry, "id">): Promise<void>;
  onCancel(): void;
}

/**
 * The entry only fills the initial state. Switching to another entry works because the parent
 * gives the form a different key, which mounts it afresh.
 */
function EntryForm({ edited: { kind, entry }, onSave, onCancel }: EntryFormProps) {
  const [name, setName] = useState(entry?.name ?? "");
  // A device without a type starts as a computer, and saving it stores that type even if only the
  // name was changed.
  const [type, setType] = useState<DeviceType>(entry?.type ?? "computer");
  // Spreading false adds nothing, so a server is saved as a name alone, without the type held in
  // state.
  const save = useAction("没能保存", () => onSave({ name: name.trim(), ...(kind === "device" && { type }) }));
  return (
    <form
      aria-label={`${entry ? "编辑" : "添加"}${kind === "device" ? "设备" : "服务器"}`}
      onSubmit={(event) => {
        event.preventDefault();
        if (name.trim()) save.run();
      }}
      className="flex flex-wrap items-center gap-2 border-t border-border px-5 py-4 [--choice-width:120px]"
    >
      <div className="min-w-0 flex-1 basis-50">
        <TextField
          aria-label="名称"
          autoFocus
          maxLength={80}
          placeholder={kind === "device" ? "设备名称" : "服务器名称"}
          value={name}
          onChange={setName}
        />
      </div>
      {kind === "device" && (
        <Select<DeviceType> aria-label="设备类型" options={typeOptions} value={type} onChange={setType} />
      )}
      <Button onClick={onCancel}>取消</Button>
      <Button type="submit" kind="primary" disabled={!name.trim()} isBusy={save.isBusy}>
        保存
      </Button>
    </form>
  );
}
