/**
 * A project's files arrive by clone and pull. What they ask for beyond the project stays off until the person has
 * allowed exactly that, for this folder, on this machine: the record lies with the application, out of their reach.
 */
import { createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace, ProjectClaim, ProjectClaimState } from "@riziro/shared/messages";
import type { ClaimSource, ProjectApprovals } from "../interface";

interface Approval extends Pick<ProjectClaim, "kind" | "value"> {
  rootPath: string;
  decision: NonNullable<ProjectClaimState["decision"]>;
}

export function createProjectApprovals(path: string, changed: () => void) {
  const file = createJsonDocument<{ version: 1; approvals: Approval[] }>({
    path,
    initial: () => ({ version: 1, approvals: [] }),
    parse(stored) {
      if (!isRecord(stored) || !Array.isArray(stored.approvals)) throw new Error("no approvals");
      return { version: 1, approvals: stored.approvals.filter(isRecord) as unknown as Approval[] };
    },
  });
  const sources: ClaimSource[] = [];
  const listeners = [changed];
  let loaded: Approval[] | undefined;
  const all = () => (loaded ??= file.read().value.approvals);

  function store(approvals: Approval[]): void {
    // A backup could bring back what was withdrawn.
    file.write({ version: 1, approvals }, { dropsSecret: true });
    loaded = approvals;
  }

  const matches = (rootPath: string, claim: ProjectClaim) => (one: Approval) =>
    one.rootPath === rootPath && one.kind === claim.kind && one.value === claim.value;
  const decisionOn = (rootPath: string, claim: ProjectClaim) => all().find(matches(rootPath, claim))?.decision;

  function set(workspace: AgentWorkspace, claim: ProjectClaim, decision: ProjectClaimState["decision"]): void {
    const { rootPath } = workspace;
    if (!rootPath || decisionOn(rootPath, claim) === decision) return;
    const others = all().filter((one) => !matches(rootPath, claim)(one));
    store(decision ? [...others, { rootPath, kind: claim.kind, value: claim.value, decision }] : others);
    for (const listener of listeners) listener();
  }

  const face: ProjectApprovals = {
    isApproved: ({ rootPath }, claim) => !rootPath || decisionOn(rootPath, claim) === "allowed",
    allowedIn: ({ rootPath }) => all().filter((one) => one.rootPath === rootPath && one.decision === "allowed"),
    approve: (workspace, claim) => set(workspace, claim, "allowed"),
    withdraw: (workspace, claim) => set(workspace, claim, undefined),
    addSource: (source) => void sources.push(source),
    onDecided: (listener) => void listeners.push(listener),
  };

  async function claimsOf(workspace: AgentWorkspace): Promise<ProjectClaimState[]> {
    const { rootPath } = workspace;
    if (!rootPath) return [];
    const claims = (await Promise.all(sources.map((source) => source(workspace)))).flat();
    const distinct = new Map(claims.map((claim) => [`${claim.kind} ${claim.value}`, claim]));
    return [...distinct.values()].map((claim) => {
      const decision = decisionOn(rootPath, claim);
      return { ...claim, ...(decision && { decision }) };
    });
  }

  return {
    face,
    claimsOf,
    /** Somebody else has written the file meanwhile. */
    readAgain: () => void (loaded = undefined),
    /** Only what the project names now can be allowed: a page cannot lay in a stock for later. */
    async decide(workspace: AgentWorkspace, claim: ProjectClaim, approved: boolean): Promise<void> {
      const named = (await claimsOf(workspace)).find(
        ({ kind, value }) => kind === claim?.kind && value === claim.value,
      );
      if (!named) throw new Error("项目的配置已经变化，请重新查看");
      set(workspace, named, approved ? "allowed" : "refused");
    },
    /** Whatever lies at this path later is another project. */
    forget(rootPath: string | undefined): void {
      const others = all().filter((one) => one.rootPath !== rootPath);
      if (others.length < all().length) store(others);
    },
  };
}
