/*
 * Shows where a global Skill is in effect and lets workspaces be added or removed. The list comes
 * from the references that getDeleteBlockers reports, and the menu offers the known workspaces
 * that are left over. Both directions share one change function, which reads the references again
 * instead of adjusting them locally.
 */
import { useAtomValue } from "jotai";
import { Plus, X } from "lucide-react";
import { useCallback } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { usedWorkspacesAtom } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuItem } from "../../../ui/menu";
import { useCapabilityData } from "../../sharing";

/** The workspaces in which a global Skill is in effect. */
export function SkillScopeBar({ skillId, onChanged }: { skillId: string; onChanged(): void }) {
  const load = useCallback(() => desktopAPI.globalSkill.getDeleteBlockers(skillId), [skillId]);
  const { value, show } = useCapabilityData("Skill 的生效范围", load);
  const workspaces = useAtomValue(usedWorkspacesAtom);
  // A reference counts only if the workspace really takes the Skill from the global source. With
  // workspaces a, b and c, where a refers to it as global and b through another source, this holds
  // a, and the menu below offers b and c.
  const inForce = value?.references.filter(({ actualSource }) => actualSource === "global") ?? [];
  const others = workspaces.filter(({ slug }) => !inForce.some(({ workspaceSlug }) => workspaceSlug === slug));

  // The order matters: the new state is read and shown only after the host has switched, and a
  // failure at either await skips onChanged and the success message.
  const change = async (slug: string, isOn: boolean) => {
    await desktopAPI.globalSkill.setEnabled(slug, skillId, isOn);
    show(await load());
    onChanged();
    toast.success(isOn ? "已添加该工作区的生效范围" : "已移除该工作区的生效范围");
  };
  const add = useAction("添加范围失败", (slug: string) => change(slug, true));
  const remove = useAction("移除范围失败", (slug: string) => change(slug, false));
  // One change at a time, in either direction, since each ends by replacing the whole list.
  const isBusy = add.isBusy || remove.isBusy;

  if (!value) return null;
  return (
    <div className="flex flex-wrap items-center gap-1.5 text-caption">
      <span className="text-muted-foreground">已生效工作区：</span>
      {inForce.map(({ workspaceSlug, workspaceName }) => (
        <span
          key={workspaceSlug}
          className="inline-flex max-w-50 items-center rounded-sm bg-foreground/7 pl-2 font-medium"
        >
          <span className="one-line">{workspaceName}</span>
          <IconButton
            size="small"
            label={`移除 ${workspaceName}`}
            icon={<X />}
            disabled={isBusy}
            onClick={() => remove.run(workspaceSlug)}
          />
        </span>
      ))}
      <Menu
        trigger={
          <Button size="small" icon={<Plus />} disabled={isBusy || others.length === 0}>
            添加工作区
          </Button>
        }
      >
        {others.map(({ slug, name }) => (
          <MenuItem key={slug} onSelect={() => add.run(slug)}>
            {name}
          </MenuItem>
        ))}
      </Menu>
      {others.length === 0 && <span className="text-muted-foreground">所有工作区均已生效</span>}
    </div>
  );
}
