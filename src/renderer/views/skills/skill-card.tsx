/*
 * Draws one Skill as a card that can open, switch, update or promote it, with badges for its
 * source and for what keeps it from being used. The card holds no state: actions leave through the
 * callbacks, and the result comes back as a new `skill`. An optional callback that is absent takes
 * its control away, so the caller decides what a card offers.
 */
import { shownSkillDescription } from "@riziro/shared/skills";
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { BadgeCheck, Blocks, Link2, RefreshCw } from "lucide-react";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { CapabilityCard, CardControl } from "../sharing";
import { isBuiltin } from "./skill-list";

interface SkillCardProps {
  skill: WorkspaceSkill;
  onOpen(): void;
  /** Without it the card has no switch. */
  onToggle?: ((enabled: boolean) => void) | undefined;
  isToggling?: boolean;
  /**
   * Draws a button only together with `skill.hasUpdate`; either one alone shows nothing.
   */
  onUpdate?: (() => void) | undefined;
  isUpdating?: boolean;
  /**
   * Its button also displaces the link icon, which otherwise marks an imported Skill that has no
   * update.
   */
  onPromote?: (() => void) | undefined;
}

/**
 * A `fault` takes the place of the description. The placeholder stands in both for a missing
 * description and for one of which `shownSkillDescription` leaves nothing.
 */
export function SkillCard({ skill, onOpen, onToggle, isToggling, onUpdate, isUpdating, onPromote }: SkillCardProps) {
  const { name, slug, version, description, enabled } = skill;
  return (
    <CapabilityCard
      name={name}
      onOpen={onOpen}
      onToggle={onToggle}
      isToggling={isToggling}
      data-skill-slug={slug}
      icon={<Blocks />}
      isOn={enabled}
      mark={version && <Badge>v{version}</Badge>}
      detail={slug}
      footer={
        <>
          <SourceBadge skill={skill} />
          {!enabled && <Badge>已禁用</Badge>}
          {skill.fault && <Badge tone="warning">Agent 用不了</Badge>}
          {skill.awaitsApproval && <Badge tone="warning">待你确认</Badge>}
          <CardControl isLast>
            {skill.hasUpdate && onUpdate && (
              <Button
                size="small"
                icon={<RefreshCw />}
                title="点击同步来源最新版本"
                isBusy={isUpdating === true}
                onClick={onUpdate}
              >
                {isUpdating ? "更新中" : "有更新"}
              </Button>
            )}
            {skill.importSource && !skill.hasUpdate && !onPromote && (
              <Link2 aria-hidden className="size-4 self-center text-muted-foreground/60" />
            )}
            {onPromote && (
              <Button size="small" kind="quiet" onClick={onPromote}>
                提升为全局
              </Button>
            )}
          </CardControl>
        </>
      }
    >
      <p className={`mt-2.5 line-clamp-2 wrap-anywhere text-muted-foreground ${enabled ? "" : "opacity-60"}`}>
        {skill.fault ?? (shownSkillDescription(description ?? "") || "暂无描述")}
      </p>
    </CapabilityCard>
  );
}

/**
 * A copy in the workspace can still carry the `sourceSkillType` of its original, so
 * `workspaceSkillId` is checked as well. The copy of a built-in Skill passes both conditions by
 * and is labelled as belonging to this workspace, or with the workspace it was imported from.
 */
export function SourceBadge({ skill }: { skill: WorkspaceSkill }) {
  if (isBuiltin(skill) && !skill.workspaceSkillId) {
    return (
      <Badge>
        <BadgeCheck aria-hidden className="mr-1 inline size-3.5 align-[-2px]" />
        Riziro 内置
      </Badge>
    );
  }
  if (skill.sourceSkillType === "user-global" && !skill.workspaceSkillId) return <Badge>全局 Skill</Badge>;
  return <Badge>{skill.importSource ? `来自 ${skill.importSource.sourceWorkspaceName}` : "本工作区"}</Badge>;
}
