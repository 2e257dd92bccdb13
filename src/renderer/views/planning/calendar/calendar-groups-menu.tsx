/*
 * Draws the menu of calendar groups and, beside it, the dialogs that create, edit or delete one. A
 * choice in the menu only sets local state; the dialog for that state is then mounted, and closing
 * it sets the state back to null. The list itself comes from a shared atom.
 */
import type { PlanningGroup } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { Layers, Plus } from "lucide-react";
import { useState } from "react";
import { calendarGroupsAtom } from "../../../state/planning/planning-lists";
import { Button } from "../../../ui/button";
import { Menu, MenuDivider, MenuItem, SubMenu } from "../../../ui/menu";
import { DeleteGroup, GroupDialog } from "../groups/group-dialogs";

/** A group gives its events a colour. */
export function CalendarGroupsMenu() {
  const groups = useAtomValue(calendarGroupsAtom);
  // "new" opens the dialog without a group, a group opens it on that one, and null keeps it
  // unmounted.
  const [edited, setEdited] = useState<PlanningGroup | "new" | null>(null);
  // The whole group is held, so the dialog still has it if the list changes meanwhile.
  const [deleted, setDeleted] = useState<PlanningGroup | null>(null);
  return (
    <>
      <Menu
        align="end"
        trigger={
          <Button kind="quiet" icon={<Layers />} aria-label="日程分组">
            <span className="@max-3xl:hidden">日程分组</span>
          </Button>
        }
      >
        {groups.map((group) => (
          <SubMenu
            key={group.id}
            label={group.name}
            icon={<span className="size-3! rounded-full bg-primary" style={{ backgroundColor: group.color }} />}
          >
            <MenuItem onSelect={() => setEdited(group)}>编辑</MenuItem>
            <MenuItem tone="danger" onSelect={() => setDeleted(group)}>
              删除分组
            </MenuItem>
          </SubMenu>
        ))}
        {groups.length > 0 && <MenuDivider />}
        <MenuItem icon={<Plus />} onSelect={() => setEdited("new")}>
          新建分组
        </MenuItem>
      </Menu>
      {edited && (
        <GroupDialog scope="calendar" group={edited === "new" ? undefined : edited} onClose={() => setEdited(null)} />
      )}
      {deleted && <DeleteGroup group={deleted} onClose={() => setDeleted(null)} />}
    </>
  );
}
