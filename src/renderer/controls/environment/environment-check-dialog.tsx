/*
 * Wraps the environment panel in a titled dialog and leaves opening and closing to its parent
 * through two props.
 */
import { Dialog } from "../../ui/dialog";
import { EnvironmentCheckPanel } from "./environment-check-panel";

/** Looks anew each time it opens. */
export function EnvironmentCheckDialog({ isOpen, onClose }: { isOpen: boolean; onClose(): void }) {
  return (
    <Dialog isOpen={isOpen} onClose={onClose} title="环境检测" description="检查并修复 Riziro 运行所需的本地环境">
      <EnvironmentCheckPanel />
    </Dialog>
  );
}
