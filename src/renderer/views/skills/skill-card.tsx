import type { WorkspaceSkill } from "@riziro/shared/messages";
import { BadgeCheck, BookOpen, RefreshCw } from "lucide-react";
import type { KeyboardEvent, MouseEvent } from "react";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Switch } from "../../ui/switch";
import { isBuiltin } from "./skill-list";

interface SkillCardProps {
  skill: WorkspaceSkill;
  onOpen(): void;
  /** Without it the card has no switch. */
  onToggle?: ((enabled: boolean) => void) | undefined;
  isToggling?: boolean;
  onUpdate?: (() => void) | undefined;
  isUpdating?: boolean;
  onPromote?: (() => void) | undefined;
}

const stay = (event: MouseEvent | KeyboardEvent) => event.stopPropagation();

/** One Skill. All of it opens the Skill, except for its switch and buttons. */
export function SkillCard({ skill, onOpen, onToggle, isToggling, onUpdate, isUpdating, onPromote }: SkillCardProps) {
  const { name, slug, version, description, enabled } = skill;

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    onOpen();
  }
  return (
    <div
      role="button"
      tabIndex={0}
      aria-label={name}
      data-skill-slug={slug}
      onClick={onOpen}
      onKeyDown={onKeyDown}
      className="flex min-h-34 cursor-default flex-col rounded-lg border border-border p-3.5 text-left text-control transition-colors hover:border-outline/60 hover:bg-hover"
    >
      <div className="flex items-start gap-2.5">
        <span
          className={`flex size-8 shrink-0 items-center justify-center rounded-md bg-primary-soft text-primary ${enabled ? "" : "opacity-50"}`}
        >
          <BookOpen aria-hidden className="size-4" />
        </span>
        <div className={`min-w-0 flex-1 ${enabled ? "" : "opacity-60"}`}>
          <div className="flex min-h-5 items-center gap-1.5">
            <span className="min-w-0 one-line font-medium">{name}</span>
            {version && <Badge>v{version}</Badge>}
          </div>
          <p className="truncate font-mono text-caption text-muted-foreground">{slug}</p>
        </div>
        {onToggle && (
          <span onClick={stay} onKeyDown={stay} className="flex">
            <Switch
              aria-label={`${enabled ? "停用" : "启用"} ${name}`}
              checked={enabled}
              isBusy={isToggling === true}
              onChange={onToggle}
            />
          </span>
        )}
      </div>
      <p className={`mt-2.5 line-clamp-2 wrap-anywhere text-muted-foreground ${enabled ? "" : "opacity-60"}`}>
        {description || "暂无描述"}
      </p>
      <div className="mt-auto flex min-h-7 items-center gap-1.5 pt-2.5">
        <SourceBadge skill={skill} />
        {!enabled && <Badge>已禁用</Badge>}
        {skill.awaitsApproval && <Badge tone="warning">待你确认</Badge>}
        <span onClick={stay} onKeyDown={stay} className="ml-auto flex gap-1">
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
          {onPromote && (
            <Button size="small" kind="quiet" onClick={onPromote}>
              提升为全局
            </Button>
          )}
        </span>
      </div>
    </div>
  );
}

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
