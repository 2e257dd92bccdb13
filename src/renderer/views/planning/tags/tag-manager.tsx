import type { PlanningTag } from "@riziro/shared/messages";
import { useAtom, useAtomValue } from "jotai";
import { Check, MoreHorizontal, Plus, X } from "lucide-react";
import { useState } from "react";
import { byName } from "../../../lib/by-name";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { calendarEventsAtom, planningTagsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { takesEscape } from "../../../ui/escape-key";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuItem } from "../../../ui/menu";
import { Popover } from "../../../ui/popover";
import { TextField } from "../../../ui/text-field";

/** All tags of the planning centre; `onCreated` hears of a new one. */
export function PlanningTagManager({ onCreated }: { onCreated(tag: PlanningTag): void }) {
  const [tags, setTags] = useAtom(planningTagsAtom);
  const items = [...useAtomValue(todosAtom), ...useAtomValue(calendarEventsAtom)];
  const usageOf = (tagId: string) => items.filter((item) => item.tags.some(({ id }) => id === tagId)).length;
  const [isOpen, setIsOpen] = useState(false);
  const [newName, setNewName] = useState("");
  // Holds the tag being renamed together with the text typed so far, so one row at most is a
  // field. Null means that none is.
  const [renamed, setRenamed] = useState<{ id: string; name: string } | null>(null);
  // The tag awaiting confirmation; setting it is what shows the dialog, and null takes it away.
  const [deleted, setDeleted] = useState<PlanningTag | null>(null);

  const create = useAction("标签没能创建", async () => {
    const tag = await desktopAPI.createPlanningTag({ name: newName.trim() });
    // Removing the same id first avoids a double entry if the list has already received the new
    // tag some other way. The spread makes a new array, so sorting leaves the atom's former value
    // alone.
    setTags((all) => [...all.filter(({ id }) => id !== tag.id), tag].sort(byName));
    // Reached only after the host has created the tag. When that fails, the typed name stays in
    // the field for another try.
    setNewName("");
    onCreated(tag);
  });
  const rename = useAction("标签没能重命名", async ({ id, name }: { id: string; name: string }) => {
    const tag = await desktopAPI.updatePlanningTag({ id, name: name.trim() });
    // Without a tag in the answer the list stays as it is, though the row still leaves its editing
    // state. Sorting again matters because a new name can move the tag, and `map` has already made
    // the copy that is sorted.
    if (tag) setTags((all) => all.map((each) => (each.id === id ? tag : each)).sort(byName));
    setRenamed(null);
  });
  const remove = useAction("标签没能删除", async ({ id }: PlanningTag) => {
    await desktopAPI.deletePlanningTag(id);
    setTags((all) => all.filter((tag) => tag.id !== id));
    // Comes after the host's answer, so a failed deletion leaves the confirmation open.
    setDeleted(null);
  });
  // Shared by all three, so the buttons for adding and saving are disabled while any of them runs.
  const isBusy = create.isBusy || rename.isBusy || remove.isBusy;

  return (
    <>
      <Popover
        label="标签"
        align="end"
        isOpen={isOpen}
        onOpenChange={setIsOpen}
        trigger={
          <Button size="small" kind="quiet">
            管理标签
          </Button>
        }
      >
        <div className="flex flex-col gap-2">
          <header>
            <h4 className="text-control font-medium">标签</h4>
            <p className="text-caption text-muted-foreground">创建、重命名或删除标签</p>
          </header>
          <div className="flex items-center gap-1">
            <TextField
              aria-label="新标签名称"
              placeholder="新标签名称"
              maxLength={100}
              value={newName}
              onChange={setNewName}
              onKeyDown={(event) => {
                // While an input method is composing, Enter accepts its suggestion and must not
                // create a half-typed tag.
                if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
                // Keeps Enter from submitting a form, should the field stand within one.
                event.preventDefault();
                // Repeats the condition of the button, since the key doesn't pass through its
                // `disabled`.
                if (newName.trim() && !isBusy) create.run();
              }}
            />
            <IconButton
              label="新建标签"
              icon={<Plus />}
              disabled={!newName.trim() || isBusy}
              onClick={() => create.run()}
            />
          </div>
          {tags.length === 0 && <p className="py-2 text-caption text-muted-foreground">还没有标签</p>}
          <ul className="flex max-h-56 flex-col overflow-y-auto">
            {tags.map((tag) =>
              renamed?.id === tag.id ? (
                <li key={tag.id} className="flex shrink-0 items-center gap-1 py-0.5">
                  <TextField
                    {...takesEscape}
                    aria-label={`重命名 ${tag.name}`}
                    autoFocus
                    maxLength={100}
                    value={renamed.name}
                    onChange={(name) => setRenamed({ id: tag.id, name })}
                    onKeyDown={(event) => {
                      // Comes before both keys, because Escape and Enter belong to the input
                      // method during composition.
                      if (event.nativeEvent.isComposing) return;
                      if (event.key === "Escape") {
                        // Escape should end the renaming alone. If it went on, handlers further
                        // out would get it as well.
                        event.stopPropagation();
                        setRenamed(null);
                      } else if (event.key === "Enter") {
                        event.preventDefault();
                        // A name of nothing but spaces is not sent, and the field stays open.
                        if (renamed.name.trim()) rename.run(renamed);
                      }
                    }}
                  />
                  <IconButton
                    label="保存"
                    icon={<Check />}
                    disabled={!renamed.name.trim() || isBusy}
                    onClick={() => rename.run(renamed)}
                  />
                  <IconButton label="取消" icon={<X />} onClick={() => setRenamed(null)} />
                </li>
              ) : (
                <li key={tag.id} className="flex h-8 shrink-0 items-center gap-2 pl-1">
                  <span className="min-w-0 flex-1 truncate">#{tag.name}</span>
                  <span className="text-caption text-muted-foreground tabular-nums">{usageOf(tag.id)}</span>
                  <Menu
                    align="end"
                    trigger={<IconButton label={`管理标签 ${tag.name}`} size="small" icon={<MoreHorizontal />} />}
                  >
                    <MenuItem onSelect={() => setRenamed(tag)}>重命名</MenuItem>
                    <MenuItem
                      tone="danger"
                      onSelect={() => {
                        // The dialog is a sibling of the popover, so closing the popover doesn't
                        // take the dialog with it.
                        setIsOpen(false);
                        setDeleted(tag);
                      }}
                    >
                      删除
                    </MenuItem>
                  </Menu>
                </li>
              ),
            )}
          </ul>
        </div>
      </Popover>
      {deleted && (
        <Confirmation
          isOpen
          title="确认删除标签"
          description={`删除「${deleted.name}」后，会解除 ${usageOf(deleted.id)} 个 Todo 或日程的关联；计划项本身不会删除。`}
          confirmLabel={remove.isBusy ? "删除中…" : "删除"}
          tone="danger"
          isBusy={remove.isBusy}
          onConfirm={() => remove.run(deleted)}
          onCancel={() => setDeleted(null)}
        />
      )}
    </>
  );
}
