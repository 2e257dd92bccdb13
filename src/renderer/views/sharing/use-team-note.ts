import { useAtomValue } from "jotai";
import { useCallback } from "react";
import { toast } from "../../lib/toast";
import { agentWorkspacesAtom } from "../../state/agents";

/** What is switched in a project's own files is switched for everybody who has them. Elsewhere nothing is said. */
export function useTeamNote(workspaceSlug: string | undefined): (name: string, isOn: boolean) => void {
  const isProject = useAtomValue(agentWorkspacesAtom).some(({ slug, rootPath }) => slug === workspaceSlug && rootPath);
  return useCallback(
    (name, isOn) => {
      if (!isProject) return;
      const deed = isOn ? "启用" : "停用";
      toast.warning(`已为整个项目${deed}「${name}」`, {
        description: `它写在项目文件夹里：提交或同步后，其他人那里也会${deed}`,
      });
    },
    [isProject],
  );
}
