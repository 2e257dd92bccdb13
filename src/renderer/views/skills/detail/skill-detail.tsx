/*
 * Shows one Skill in a side sheet, where its text, files, routing card, description and scope can
 * be changed. The outer component owns the sheet and its width and remembers the last Skill; the
 * inner one is mounted per Skill key and holds the state of one opening. Reads and writes go
 * through the folder from skillFolderOf, which picks the host calls that suit the kind of Skill.
 * Once a change has gone through, onChanged tells the parent.
 */
import { shownSkillDescription } from "@riziro/shared/skills";
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { Blocks, FileText, Pencil, Route } from "lucide-react";
import { useEffect, useEffectEvent, useState, type ReactNode } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { remembered } from "../../../lib/remembered";
import { leaveEditsAtom } from "../../../state";
import { changesMasterSkillsAtom } from "../../../state/core-target/core-target-atoms";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { Sheet } from "../../../ui/sheet";
import { TextFileEditor, TextFileList, useTextFiles } from "../../text-files";
import { SourceBadge } from "../skill-card";
import { isBuiltin, isOwn, keyOf } from "../skill-list";
import { AboutSkillDialog } from "./about-skill-dialog";
import { RoutingCard } from "./routing-card";
import { SKILL_TEXT, skillFolderOf } from "./skill-folder";
import { SkillHistory } from "./skill-history";
import { SkillScopeBar } from "./skill-scope-bar";

interface SkillDetailProps {
  /** Undefined closes the sheet. */
  skill: WorkspaceSkill | undefined;
  /**
   * Part of the address of a workspace's own files; for an editable global Skill it only goes
   * along when the instructions are saved.
   */
  workspaceSlug: string;
  /** What can be done with the Skill as a whole. */
  renderActions(skill: WorkspaceSkill): ReactNode;
  onChanged(): void;
  onClose(): void;
}

const widthAtom = remembered("riziro-skill-sheet-width", 1040);

/** All that a Skill is made of. */
export function SkillDetail({ skill, onClose, ...props }: SkillDetailProps) {
  const leave = useSetAtom(leaveEditsAtom);
  const [width, setWidth] = useAtom(widthAtom);
  // Updated during render, so a new Skill is drawn without a pass that still shows the old one. A
  // fresh object with the same key keeps the inner component mounted, along with its open file and
  // history count.
  const [shown, setShown] = useState(skill);
  // The Skill stays in sight while the sheet leaves.
  if (skill && skill !== shown) setShown(skill);
  return (
    <Sheet
      isOpen={skill !== undefined}
      onClose={() => leave(onClose)}
      icon={<Blocks aria-hidden />}
      title={shown?.name ?? ""}
      description={shownSkillDescription(shown?.description ?? "") || "暂无描述"}
      width={width}
      onWidthChange={setWidth}
    >
      {shown && <OpenSkill key={keyOf(shown)} skill={shown} {...props} />}
    </Sheet>
  );
}

function OpenSkill({
  skill,
  workspaceSlug,
  renderActions,
  onChanged,
}: Omit<SkillDetailProps, "skill" | "onClose"> & { skill: WorkspaceSkill }) {
  const { name, slug, version, description = "", sourceSkillId = "" } = skill;
  const isWorkspaceSkill = isOwn(skill);
  // The workspace's own Skill is editable whatever isBuiltin says of it; only one from outside the
  // workspace can be locked.
  const isReadOnly = !isWorkspaceSkill && isBuiltin(skill);
  // The atom is read on the left of the && so that the hook runs on every render, as React
  // requires.
  const changesMasterSkills = useAtomValue(changesMasterSkillsAtom) && isReadOnly;
  // Goes up by one after each write through the folder or rollback, which makes SkillHistory read
  // its list again.
  const [edition, setEdition] = useState(0);
  const leave = useSetAtom(leaveEditsAtom);
  const [folder] = useState(() => {
    const files = skillFolderOf(workspaceSlug, skill, changesMasterSkills);
    return {
      ...files,
      // Stands after the spread so that it replaces the plain write. A failed write rejects before
      // the count and onChanged, so neither reports a change that did not happen. The count is
      // raised by a function because this closure is made once and would otherwise see 0 each
      // time.
      async write(path: string, content: string) {
        await files.write(path, content);
        setEdition((count) => count + 1);
        onChanged();
      },
    };
  });
  const files = useTextFiles(folder, SKILL_TEXT);
  // An agent may be at work on it.
  const follow = useEffectEvent(files.reload);
  // The subscription is made once per mount, and what it returns becomes the effect's cleanup. The
  // effect event still calls the reload of the latest render, so the empty dependency list does
  // not freeze an old one.
  useEffect(() => desktopAPI.onCapabilitiesChanged(() => follow()), []);
  const [isCardWanted, setIsCardWanted] = useState(false);
  // An open file takes precedence over the card. Opening one hides the card without clearing the
  // wish for it, so the card returns once no file is open.
  const isCardShown = isCardWanted && files.file === null;
  const [isDescribing, setIsDescribing] = useState(false);

  return (
    <>
      <div className="flex shrink-0 flex-col gap-2 border-b border-border px-5 py-3">
        <div className="flex flex-wrap items-center gap-2">
          <span className="font-mono text-caption text-muted-foreground select-text">{slug}</span>
          {version && <Badge>v{version}</Badge>}
          <SourceBadge skill={skill} />
          {!isReadOnly && (
            <Button size="small" kind="quiet" icon={<Pencil />} onClick={() => setIsDescribing(true)}>
              名称和描述
            </Button>
          )}
          <span className="ml-auto flex flex-wrap items-center gap-2">{renderActions(skill)}</span>
        </div>
        {!isWorkspaceSkill && <SkillScopeBar skillId={sourceSkillId} onChanged={onChanged} />}
      </div>
      <div className="@container flex min-h-0 flex-1">
        <div className="flex min-h-0 flex-1 flex-col @2xl:flex-row">
          <nav
            aria-label="Skill 的内容"
            className="flex max-h-2/5 shrink-0 flex-col gap-px overflow-y-auto border-b border-border p-2 @2xl:max-h-none @2xl:w-64 @2xl:border-r @2xl:border-b-0"
          >
            <NavigationButton
              icon={<FileText />}
              isActive={files.file?.path === SKILL_TEXT}
              onClick={() => files.open(SKILL_TEXT)}
            >
              使用说明
            </NavigationButton>
            <NavigationButton
              icon={<Route />}
              isActive={isCardShown}
              onClick={() =>
                leave(() => {
                  // Both steps wait inside the callback for leaveEditsAtom to run it. Without the
                  // close, an open file would keep the card hidden.
                  files.close();
                  setIsCardWanted(true);
                })
              }
            >
              路由卡片
            </NavigationButton>
            {isReadOnly && (
              <SkillHistory
                slug={slug}
                edition={edition}
                onRolledBack={
                  changesMasterSkills
                    ? () => {
                        // The history gains a new load from the count, and the files are read
                        // again because the rollback went past the folder's write.
                        setEdition(edition + 1);
                        void files.reload();
                        onChanged();
                      }
                    : undefined
                }
              />
            )}
            <div className="mt-2">
              <TextFileList
                files={files}
                title="附带的文件"
                emptyHint={isReadOnly ? "没有附带的文件" : "脚本、模板和参考资料放在这里，使用说明里写上怎么用它们。"}
              />
            </div>
          </nav>
          {isCardShown ? (
            <RoutingCard
              target={
                isWorkspaceSkill
                  ? { scope: "workspace", workspaceSlug, skillSlug: slug, workspaceSkillId: skill.workspaceSkillId! }
                  : { scope: "global", skillId: sourceSkillId }
              }
              isReadOnly={isReadOnly}
              onChanged={onChanged}
            />
          ) : (
            <TextFileEditor
              files={files}
              isReadOnly={isReadOnly && !(changesMasterSkills && files.file?.path === SKILL_TEXT)}
            />
          )}
        </div>
      </div>
      <AboutSkillDialog
        isOpen={isDescribing}
        onClose={() => setIsDescribing(false)}
        name={name}
        description={description}
        onSave={async (about) => {
          // Rewrites only the front matter and does not pass through the wrapped write, so the
          // history count stays. That is enough here, as the button that opens this dialog and the
          // history are never shown together.
          await folder.describe(about);
          onChanged();
        }}
      />
    </>
  );
}

interface NavigationButtonProps {
  icon: ReactNode;
  isActive: boolean;
  onClick(): void;
  children: ReactNode;
}

function NavigationButton({ icon, isActive, onClick, children }: NavigationButtonProps) {
  return (
    <button
      type="button"
      aria-current={isActive || undefined}
      onClick={onClick}
      className="flex h-8 shrink-0 items-center gap-2 rounded-sm px-2 text-left text-control -outline-offset-2 transition-colors *:[svg]:size-4 *:[svg]:text-muted-foreground hover:bg-hover aria-current:bg-selected"
    >
      {icon}
      {children}
    </button>
  );
}
