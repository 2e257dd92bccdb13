import type { ReactNode } from "react";
import { stepIndent } from "../../message/step-line";
import { useOpened } from "../../message/use-opened";
import type { TurnStep } from "../model/turn-steps";
import { ProcessHeading } from "./process-heading";

interface RunningGroupProps {
  steps: readonly TurnStep[];
  /** Given to the group that the run is adding to. */
  runningSince: number | undefined;
  children: ReactNode;
}

/** The steps between two remarks of a running turn. They are open, so that the work can be watched. */
export function RunningGroup({ steps, runningSince, children }: RunningGroupProps) {
  const id = `${steps[0]!.identity}:group`;
  const { isOpen, toggle } = useOpened(id, true);
  return (
    <div>
      <ProcessHeading id={id} steps={steps} runningSince={runningSince} isOpen={isOpen} onToggle={toggle} />
      {isOpen && <div className={stepIndent}>{children}</div>}
    </div>
  );
}
