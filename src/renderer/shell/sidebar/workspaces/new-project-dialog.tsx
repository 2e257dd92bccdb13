/*
 * Offers three ways to a project: bind a folder, open an existing one, or create a managed one by
 * name. The first two run through `pick`, the third through `ManagedProject`, and a success in
 * either ends in `leaveForProject`, which sets a mark and closes the dialog. Once the dialog has
 * closed, that mark decides whether focus goes home. The wording depends on whether a remote Core
 * is in use.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useStore } from "jotai";
import { Database, FolderOpen, FolderPlus } from "lucide-react";
import { useRef, useState, type ReactNode } from "react";
import { failureText } from "../../../lib/failure-text";
import { noteArrival } from "../../../lib/hands";
import { isOnRemoteCoreAtom, type Store } from "../../../state";
import { bindProjectFolder, isPickingProjectAtom, openProjectFolder } from "../../../state/agents";
import { focusHome } from "../../../state/keys";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { TextField } from "../../../ui/text-field";
import { newProjectOpenAtom } from "../sidebar-atoms";
import { createWorkspace, enterWorkspace } from "./change-workspace";

const texts = {
  bind: {
    title: "绑定项目文件夹",
    description: "选一个本地文件夹作为项目根，Riziro 在其中生成 .riziro 配置；代码和文件都留在原处",
  },
  open: {
    title: "打开已有项目",
    description: "选择已有的项目文件夹；带 .riziro 的项目会被识别并沿用原有配置",
  },
};
/**
 * Typed after `texts`, so both tables have the same keys and can stand in for each other.
 */
const coreTexts: typeof texts = {
  bind: {
    title: "绑定 Core 上的项目文件夹",
    description: "在内核所在的机器上选择已有文件夹；Riziro 只把路径交给所属 Core，不会选择本机目录",
  },
  open: {
    title: "打开 Core 上的项目文件夹",
    description: "在内核所在的机器上选择已有项目目录；带 .riziro 的项目会沿用原有配置",
  },
};

export function NewProjectDialog() {
  const store = useStore();
  const [isOpen, setIsOpen] = useAtom(newProjectOpenAtom);
  const isPicking = useAtomValue(isPickingProjectAtom);
  const isOnCore = useAtomValue(isOnRemoteCoreAtom);
  // Tells a close after success from a cancelled one. It is a ref because it is only read in
  // `onClosed` and nothing drawn depends on it.
  const hasProject = useRef(false);

  function leaveForProject(): void {
    hasProject.current = true;
    setIsOpen(false);
  }

  async function pick(flow: (store: Store) => Promise<AgentWorkspace | undefined>) {
    const workspace = await flow(store);
    // Without a workspace the dialog stays open, so another option can be tried.
    if (!workspace) return;
    // Closes before entering the workspace, so the dialog does not wait for `enterWorkspace`.
    leaveForProject();
    await enterWorkspace(store, workspace, noteArrival());
  }

  return (
    <Dialog
      isOpen={isOpen}
      size="small"
      testId="create-project-dialog"
      title="新建项目"
      description="项目可以是任意本地文件夹，也可以放在 Riziro 数据目录下托管。"
      onClose={() => setIsOpen(false)}
      onClosed={() => {
        if (hasProject.current) focusHome();
        // The component outlives its dialog, so without this reset a later cancel would move focus
        // too.
        hasProject.current = false;
      }}
    >
      <div data-testid="create-project-options" className="flex flex-col gap-2">
        <ProjectOption
          testId="create-project-bind-folder"
          icon={<FolderPlus />}
          {...(isOnCore ? coreTexts.bind : texts.bind)}
          disabled={isPicking}
          onClick={() => void pick(bindProjectFolder)}
        />
        <ProjectOption
          testId="create-project-open-folder"
          icon={<FolderOpen />}
          {...(isOnCore ? coreTexts.open : texts.open)}
          disabled={isPicking}
          onClick={() => void pick(openProjectFolder)}
        />
        <ManagedProject disabled={isPicking} onCreated={leaveForProject} />
      </div>
    </Dialog>
  );
}

/** An option at first, and then the place for the name. */
function ManagedProject({ disabled, onCreated }: { disabled: boolean; onCreated(): void }) {
  const store = useStore();
  const isOnCore = useAtomValue(isOnRemoteCoreAtom);
  // Undefined shows the option, any string the form. Choosing the option therefore sets an empty
  // string.
  const [name, setName] = useState<string>();
  const [failure, setFailure] = useState<string>();
  const [isBusy, setIsBusy] = useState(false);

  if (name === undefined) {
    return (
      <ProjectOption
        testId="create-project-managed"
        icon={<Database />}
        title="Riziro 托管目录"
        description={`在${isOnCore ? "当前 Core 的" : "本机 Riziro "}数据目录里新建托管工作区`}
        disabled={disabled}
        onClick={() => setName("")}
      />
    );
  }

  async function create(wanted: string) {
    // Submitting again while busy does nothing, and a name of spaces alone arrives here trimmed to
    // nothing.
    if (isBusy || disabled || !wanted) return;
    setIsBusy(true);
    // A rejection becomes the field's error and the await still resolves, so the busy state is
    // cleared after failure as well as success. On failure the form stays with the name in it.
    await createWorkspace(store, wanted).then(onCreated, (error: unknown) => setFailure(failureText(error)));
    setIsBusy(false);
  }

  return (
    <form
      className="flex items-start gap-2 pt-1 *:first:min-w-0 *:first:flex-1"
      onSubmit={(event) => {
        event.preventDefault();
        void create(name.trim());
      }}
    >
      <TextField
        autoFocus
        aria-label="托管项目名称"
        data-testid="create-project-managed-name"
        placeholder="项目名称..."
        maxLength={50}
        value={name}
        error={failure}
        onChange={(text) => {
          setName(text);
          // The error belonged to the name as it was before this change.
          setFailure(undefined);
        }}
      />
      <Button
        type="submit"
        kind="primary"
        data-testid="create-project-managed-submit"
        disabled={disabled || !name.trim()}
        isBusy={isBusy}
      >
        创建
      </Button>
    </form>
  );
}

interface ProjectOptionProps {
  testId: string;
  icon: ReactNode;
  title: string;
  description: string;
  disabled: boolean;
  onClick(): void;
}

/**
 * `button` holds what is left, `disabled` and `onClick`. They are spread first, so the fixed
 * `type` after them cannot be overridden.
 */
function ProjectOption({ testId, icon, title, description, ...button }: ProjectOptionProps) {
  return (
    <button
      {...button}
      type="button"
      data-testid={testId}
      className="flex items-start gap-3 rounded-md border border-border px-3 py-2.5 text-left transition-colors disabled:opacity-50 live:hover:bg-hover live:active:bg-pressed"
    >
      <span aria-hidden className="mt-0.5 flex shrink-0 text-muted-foreground *:size-4">
        {icon}
      </span>
      <span className="min-w-0">
        <span className="block text-control font-medium">{title}</span>
        <span className="block text-caption text-muted-foreground">{description}</span>
      </span>
    </button>
  );
}
