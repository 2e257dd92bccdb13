/*
 * Lets the person walk through the folders of the Core's machine and hands the result to the
 * request's `choose`: a path, or undefined on cancel. A request in the atom mounts `Picker`, which
 * finds a starting folder and then keeps one current path; the root buttons, crumbs, folder rows
 * and `NewFolder` all change that path. When the request needs a name, the current path is only
 * the parent, and `planCoreProject` tells what the name would lead to. Confirming plans again and
 * creates a missing folder before it answers.
 */
import type { CoreProjectPlan } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { ChevronRight, Folder, FolderPlus, HardDrive, House } from "lucide-react";
import { useCallback, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { coreFolderRequestAtom, type CoreFolderRequest } from "../../../state";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { StatusNotice } from "../../../ui/status-notice";
import { TextField } from "../../../ui/text-field";
import { normalizeDriveRoot, platformDisplayName, splitPathCrumbs, validateProjectName } from "./core-paths";

/** The folders of the machine on which the Core runs. This machine's own dialog knows nothing of them. */
export function CoreFolderPicker() {
  const request = useAtomValue(coreFolderRequestAtom);
  // Its content stays while it fades.
  const [shown, setShown] = useState(request);
  // Setting state during render makes React start again with the new request before anything is
  // painted. A null request is passed over, so the last one stays until `onClosed` clears it.
  if (request && request !== shown) setShown(request);
  // The key gives each request a fresh `Picker`, so a folder or name from one request never
  // carries over to the next.
  return shown && <Picker key={shown.id} request={shown} isOpen={request !== null} onClosed={() => setShown(null)} />;
}

/** The folder itself, or the one above it that is still there. */
async function nearestFolder(path = ""): Promise<string | undefined> {
  // Deepest first, stopping at the first that exists: "/home/me/gone" probes itself, then
  // "/home/me", then "/home". An empty path has no crumbs, so it gives undefined and the caller
  // takes the home folder.
  for (const crumb of splitPathCrumbs(path).reverse()) {
    // The first crumb of "C:\Users" is "C:", which needs its backslash back before it is probed.
    const folder = normalizeDriveRoot(crumb.path);
    if ((await desktopAPI.probeCoreDirectory(folder)).isDirectory) return folder;
  }
  return undefined;
}

interface PickerProps {
  request: CoreFolderRequest;
  isOpen: boolean;
  onClosed(): void;
}

function Picker({ request, isOpen, onClosed }: PickerProps) {
  const { title, startIn, needsName = false, confirmLabel = "选择此文件夹", choose } = request;
  const loadStart = useCallback(async () => {
    const overview = await desktopAPI.getCoreFileSystemOverview();
    return { ...overview, path: (await nearestFolder(startIn)) ?? overview.homePath };
  }, [startIn]);
  const { value: start, failure } = useHostData("Core 的文件夹", loadStart);
  const [chosen, setChosen] = useState<string>();
  const [name, setName] = useState("");
  // The person's choice wins over the loaded start. Until either is there, the path is undefined,
  // which hides the body and disables the confirm button.
  const path = chosen ?? start?.path;
  // An untouched name shows no error, yet `wanted` below stays undefined for it, so the button is
  // still disabled.
  const nameProblem = needsName && name ? validateProjectName(name) : undefined;
  const wanted = needsName && !validateProjectName(name) ? name.trim() : undefined;
  // Gives null without asking the Core as long as the path or a valid name is missing.
  const loadPlan = useCallback(
    async () => (path && wanted ? desktopAPI.planCoreProject({ basePath: path, projectName: wanted }) : null),
    [path, wanted],
  );
  const { value: plan } = useHostData("项目的位置", loadPlan);
  const place = wanted && plan ? meaningOfPlan(plan) : undefined;

  const confirm = useAction("无法使用这个文件夹", async () => {
    if (!path) return;
    // Without a name the folder itself is the answer, and nothing is created.
    if (!needsName) return choose(path);
    // Plans anew instead of using `plan`, because the Core's folders may have changed since that
    // was loaded.
    const { targetPath, ...found } = await desktopAPI.planCoreProject({ basePath: path, projectName: name.trim() });
    const { problem } = meaningOfPlan({ targetPath, ...found });
    // Throwing ends the action before anything is created or chosen.
    if (problem) throw new Error(problem);
    // An existing folder is taken as it is, even with content. A missing one must be created
    // before `choose`, so that the caller gets a path that exists.
    if (!found.target.exists) await desktopAPI.createCoreDirectory({ path: targetPath });
    choose(targetPath);
  });

  return (
    <Dialog
      isOpen={isOpen}
      title={title}
      description={start && `这些是内核所在机器（${platformDisplayName(start.platform)}）上的文件夹。`}
      onClose={() => choose(undefined)}
      onClosed={onClosed}
      onSubmit={confirm.run}
      actions={
        <>
          <Button onClick={() => choose(undefined)}>取消</Button>
          <Button
            type="submit"
            kind="primary"
            disabled={!path || (needsName && (!wanted || Boolean(place?.problem)))}
            isBusy={confirm.isBusy}
          >
            {confirmLabel}
          </Button>
        </>
      }
    >
      {failure && <StatusNotice message={failure} />}
      {start && path && (
        <div className="flex flex-col gap-3">
          <div className="flex flex-wrap gap-1">
            <Place icon={<House />} label="主文件夹" onClick={() => setChosen(start.homePath)} />
            {start.roots.map((root) => (
              <Place key={root} icon={<HardDrive />} label={root} onClick={() => setChosen(root)} />
            ))}
          </div>
          <Folders path={path} onOpen={setChosen} />
          {needsName && (
            <TextField
              label="项目名称"
              placeholder="项目名称..."
              maxLength={120}
              value={name}
              error={nameProblem ?? place?.problem}
              description={place?.text}
              onChange={setName}
            />
          )}
        </div>
      )}
    </Dialog>
  );
}

function Folders({ path, onOpen }: { path: string; onOpen(path: string): void }) {
  const load = useCallback(() => desktopAPI.listCoreDirectories(path), [path]);
  const { value: entries, failure, isLoading, reload } = useHostData("Core 的文件夹", load);
  // Also empty while loading or after a failure, which is why the "no folders" line checks both
  // before it appears.
  const folders = entries?.filter(({ isDirectory }) => isDirectory) ?? [];
  return (
    <>
      <nav aria-label="所在位置" className="flex flex-wrap items-center text-caption text-muted-foreground">
        {splitPathCrumbs(path).map((crumb) => (
          <span key={crumb.path} className="flex items-center">
            <ChevronRight aria-hidden className="size-3" />
            <button
              type="button"
              className="rounded-sm px-1 hover:bg-hover"
              onClick={() => onOpen(normalizeDriveRoot(crumb.path))}
            >
              {crumb.label}
            </button>
          </span>
        ))}
      </nav>
      <ul aria-label="文件夹" className="h-56 overflow-y-auto rounded-md border border-border p-1">
        {failure && <StatusNotice message={failure} onRetry={reload} />}
        {folders.map((folder) => (
          <li key={folder.path}>
            <button
              type="button"
              className="flex h-8 w-full items-center gap-2 rounded-md px-2 text-left hover:bg-hover focus-visible:-outline-offset-2"
              onClick={() => onOpen(folder.path)}
            >
              <Folder aria-hidden className="size-4 shrink-0 text-muted-foreground" />
              <span className="min-w-0 one-line">{folder.name}</span>
            </button>
          </li>
        ))}
        {!failure && !isLoading && folders.length === 0 && (
          <li className="px-2 py-1.5 text-muted-foreground">这里没有文件夹</li>
        )}
      </ul>
      <NewFolder path={path} onCreated={onOpen} />
    </>
  );
}

function NewFolder({ path, onCreated }: { path: string; onCreated(path: string): void }) {
  // Undefined shows the button; any string, even an empty one, shows the field.
  const [name, setName] = useState<string>();
  const create = useAction("新建文件夹失败", async (wanted: string) => {
    if (!wanted) throw new Error("请填写文件夹名称");
    // Used here only to join the parent and the name, so the path is built on the Core's side and
    // not from this machine's separators.
    const { target, targetPath } = await desktopAPI.planCoreProject({ basePath: path, projectName: wanted });
    // Stricter than confirming in `Picker`: even an empty folder of that name is refused, since
    // nothing new would come of it.
    if (target.exists) throw new Error("这个名称已经存在");
    await desktopAPI.createCoreDirectory({ path: targetPath });
    setName(undefined);
    toast.success("已新建文件夹");
    // Opens the new folder, so it becomes the current path of the picker.
    onCreated(targetPath);
  });
  if (name === undefined) {
    return (
      <div>
        <Place icon={<FolderPlus />} label="新建文件夹" onClick={() => setName("新建文件夹")} />
      </div>
    );
  }
  return (
    <div className="flex items-start gap-2 *:first:min-w-0 *:first:flex-1">
      <TextField
        autoFocus
        aria-label="新文件夹的名称"
        value={name}
        onChange={setName}
        onKeyDown={(event) => {
          // An Enter that only accepts an input method's suggestion must not create a folder.
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          // Without this the same Enter could also submit the surrounding dialog and choose the
          // parent folder.
          event.preventDefault();
          create.run(name.trim());
        }}
      />
      <Button isBusy={create.isBusy} onClick={() => create.run(name.trim())}>
        新建
      </Button>
    </div>
  );
}

function Place({ icon, label, onClick }: { icon: React.ReactNode; label: string; onClick(): void }) {
  return (
    <Button size="small" icon={icon} onClick={onClick}>
      {label}
    </Button>
  );
}

/**
 * Gives either a `problem`, which blocks confirming, or a `text` that says what will happen, never
 * both. The parent is checked before the target. For a sound parent "/work" and a missing
 * "/work/app" the result is the text "将新建 /work/app".
 */
function meaningOfPlan({ targetPath, baseExists, baseIsDirectory, target }: CoreProjectPlan): {
  text?: string;
  problem?: string;
} {
  if (!baseExists) return { problem: "上级文件夹不存在，请重新选择。" };
  if (!baseIsDirectory) return { problem: "这个路径已经存在，但不是文件夹，不能作为项目位置。" };
  if (target.exists && !target.isDirectory) return { problem: "同名路径已经存在，但不是文件夹。" };
  if (!target.exists) return { text: `将新建 ${targetPath}` };
  return { text: target.empty ? `将使用空文件夹 ${targetPath}` : `将使用已有内容的文件夹 ${targetPath}` };
}
