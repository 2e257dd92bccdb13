/** Work that somebody has put aside with `git stash`. Git keeps its commit for weeks after it was taken out. */
import type { StashedWork } from "@riziro/shared/messages";
import type { Repositories } from "./repositories";

export function createStashes({ ask, run, findGitRoots }: Repositories) {
  const commitsIn = async (root: string) =>
    (await ask(root, "log", "-g", "--format=%H", "refs/stash", "--"))?.split("\n").filter(Boolean) ?? [];

  /** In the repositories at this folder, the newest first. */
  async function stashesIn(folder: string): Promise<StashedWork[]> {
    const found = (await findGitRoots(folder)).map(async (root) =>
      (await commitsIn(root)).map((commit) => ({ root, commit })),
    );
    return (await Promise.all(found)).flat();
  }

  return {
    stashesIn,

    /** The ids of all that is put aside in the repositories at this folder, and in these. */
    async contentsPutAside(folder: string, stashes: readonly StashedWork[] = []): Promise<string[]> {
      const byRoot = Map.groupBy([...(await stashesIn(folder)), ...stashes], ({ root }) => root);
      const listed = [...byRoot].map(([root, own]) => {
        const commits = own.map(({ commit }) => commit);
        const bases = commits.map((commit) => `${commit}^1`);
        return ask(root, "rev-list", "--objects", "--no-object-names", ...commits, "--not", ...bases, "--");
      });
      return (await Promise.all(listed)).flatMap((ids) => ids?.split("\n").filter(Boolean) ?? []);
    },

    /** Those that can be put back there, without what was put aside at a time that is left out. */
    async lostStashes(stashes: readonly StashedWork[], isLeftOut: (at: number) => boolean): Promise<StashedWork[]> {
      const lost: StashedWork[] = [];
      for (const { root, commit } of stashes) {
        const time = await ask(root, "log", "-1", "--format=%ct", commit, "--");
        if (time && !isLeftOut(Number(time) * 1000) && !(await commitsIn(root)).includes(commit))
          lost.push({ root, commit });
      }
      return lost;
    },

    async putBackStash({ root, commit }: StashedWork): Promise<void> {
      const name = (await ask(root, "log", "-1", "--format=%s", commit, "--"))?.trim() ?? "";
      const result = await run(root, ["stash", "store", "-m", name, commit]);
      if (!result?.ok) throw new Error(`无法把取出的内容放回 Git 贮藏：${result?.stderr.trim()}`);
    },

    /** What stays there does no harm. */
    async dropStash({ root, commit }: StashedWork): Promise<void> {
      const place = (await commitsIn(root)).indexOf(commit);
      if (place >= 0) await run(root, ["stash", "drop", "-q", `stash@{${place}}`]);
    },
  };
}
