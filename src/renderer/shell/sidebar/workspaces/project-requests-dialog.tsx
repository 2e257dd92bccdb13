/*
 * Lists what a project's configuration asks for and saves a decision on each request.
 * `reviewedProjectIdAtom` opens the dialog, and `shownId` keeps the project's content until it has
 * faded. A switch saves its decision at once through `setProjectApproval`; the finish button
 * refuses whatever is still undecided and then closes. Closing in another way saves nothing
 * further. The requests' words pass through `unmasked` before they are drawn.
 */
import type { ProjectClaim, ProjectClaimState } from "@riziro/shared/messages";
import { useAtom, useAtomValue } from "jotai";
import { Blocks, File, Folder, Plug, SlidersHorizontal, SquareTerminal } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { agentWorkspacesAtom, reviewedProjectIdAtom, useProjectStatus } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { Switch } from "../../../ui/switch";
import { wordsOf } from "./claim-words";

/**
 * The `Record` type demands an entry for each kind of claim, so a new kind does not compile until
 * its icon and meaning are given here.
 */
const kinds: Record<ProjectClaim["kind"], { Icon: typeof File; meaning: string }> = {
  directory: { Icon: Folder, meaning: "让 Agent 读写这个文件夹" },
  file: { Icon: File, meaning: "让 Agent 读写这个文件" },
  command: { Icon: SquareTerminal, meaning: "在本机运行这条命令" },
  preset: { Icon: SlidersHorizontal, meaning: "使用这个预设：它能改变 Agent 的指令、工具和权限" },
  skill: { Icon: Blocks, meaning: "使用这个 Skill：Agent 会照它的说明做，也可能运行它带的脚本" },
  "mcp-server": { Icon: Plug, meaning: "连接这个 MCP 服务器，并让 Agent 使用它的工具" },
};

/** Characters that show as nothing, or turn the text round, could make it read as something else. */
const unmasked = (text: string) =>
  text.replace(/\p{C}/gu, (character) => `\\u{${character.codePointAt(0)!.toString(16)}}`);

/** Each request is shown whole and as it is, for exactly that is what gets allowed. */
export function ProjectRequestsDialog() {
  const [reviewedId, setReviewedId] = useAtom(reviewedProjectIdAtom);
  // Its content stays while it fades.
  const [shownId, setShownId] = useState(reviewedId);
  // A null id is passed over here; `onClosed` clears `shownId` later.
  if (reviewedId && reviewedId !== shownId) setShownId(reviewedId);
  const workspace = useAtomValue(agentWorkspacesAtom).find(({ id }) => id === shownId);
  const { claims } = useProjectStatus(workspace);

  const finish = useAction("没能保存你的选择", async () => {
    // Only claims without a decision are refused; earlier choices stay. They are saved one after
    // another, and if one fails, the rest are skipped and the dialog stays open, with those
    // already saved kept.
    for (const claim of claims) if (!claim.decision) await desktopAPI.setProjectApproval(shownId!, claim, false);
    setReviewedId(null);
  });

  return (
    <Dialog
      isOpen={reviewedId !== null && workspace !== undefined}
      title={`「${workspace?.name}」的请求`}
      description="这些请求写在项目的 .riziro 配置里，可能来自别人。只打开你认识并信任的；你的选择只保存在这台电脑上，内容一有变化就需要重新确认。"
      onClose={() => setReviewedId(null)}
      onClosed={() => setShownId(null)}
      onOpenAutoFocus={(event) => {
        // No stray key is to allow anything.
        event.preventDefault();
        // Moves the focus to the footer's button, since a focused switch could be turned on with
        // the space bar.
        (event.target as HTMLElement).querySelector<HTMLElement>("footer button")?.focus();
      }}
      actions={
        <Button kind="primary" isBusy={finish.isBusy} onClick={() => finish.run()}>
          完成
        </Button>
      }
    >
      <ul className="divide-y divide-border rounded-md border border-border empty:hidden">
        {claims.map((claim) => (
          <Request key={`${claim.kind} ${claim.value}`} workspaceId={shownId!} claim={claim} />
        ))}
      </ul>
      {claims.length === 0 && <p className="text-muted-foreground">这个项目没有需要你确认的请求。</p>}
    </Dialog>
  );
}

function Request({ workspaceId, claim }: { workspaceId: string; claim: ProjectClaimState }) {
  const { Icon, meaning } = kinds[claim.kind];
  // Turning a switch off stores a refusal, the same value that finishing gives to undecided
  // claims. The switch is drawn from `claim.decision`, not from a state of its own.
  const decide = useAction("没能保存你的选择", (isAllowed: boolean) =>
    desktopAPI.setProjectApproval(workspaceId, claim, isAllowed),
  );
  const words = wordsOf(claim);
  const heading = unmasked(words.heading);
  // Presets and skills keep the normal font; paths, commands and servers are set in monospace.
  const font = ["preset", "skill"].includes(claim.kind) ? "" : "font-mono";
  return (
    <li className="flex items-center gap-3 px-3 py-2.5">
      <Icon aria-hidden className="size-4 shrink-0 text-muted-foreground" />
      <div className="min-w-0 flex-1">
        <p className={`text-control whitespace-pre-wrap wrap-anywhere select-text ${font}`}>{heading}</p>
        {words.details.map(({ label, text }) => (
          // Lines of a text stand beside its label, so that none of them passes for another field.
          <p key={`${label} ${text}`} className={`flex text-caption select-text ${font}`}>
            {label && <span className="shrink-0 font-sans text-muted-foreground">{unmasked(label)}：</span>}
            <span className="min-w-0 whitespace-pre-wrap wrap-anywhere">
              {text.split("\n").map(unmasked).join("\n")}
            </span>
          </p>
        ))}
        <p className="text-caption text-muted-foreground">{meaning}</p>
      </div>
      <Switch
        aria-label={`允许 ${heading}`}
        checked={claim.decision === "allowed"}
        isBusy={decide.isBusy}
        onChange={decide.run}
      />
    </li>
  );
}
