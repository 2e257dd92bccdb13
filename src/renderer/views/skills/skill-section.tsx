/*
 * Draws a titled group of Skills with their count, above a grid of as many columns as fit.
 */
import type { WorkspaceSkill } from "@riziro/shared/messages";
import type { ReactNode } from "react";

interface SkillSectionProps {
  title: string;
  skills: readonly WorkspaceSkill[];
  /**
   * Its results go straight into the grid as a list, so the element must bring its own `key`.
   */
  renderCard(skill: WorkspaceSkill): ReactNode;
}

export function SkillSection({ title, skills, renderCard }: SkillSectionProps) {
  return (
    <section aria-label={title}>
      <h2 className="mb-2.5 text-control font-medium">
        {title} <span className="font-normal text-muted-foreground tabular-nums">{skills.length}</span>
      </h2>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(min(100%,296px),1fr))] gap-3">
        {skills.map(renderCard)}
      </div>
    </section>
  );
}
