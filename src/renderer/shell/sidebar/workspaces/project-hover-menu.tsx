/*
 * Shows the projects in use in a popover while the pointer rests on the wrapped children, and lets
 * the person enter one or name a new one. The anchor and the popover share the same pointer
 * handlers and one timer, so moving from one to the other does not close it. Opening and closing
 * go through `show`, which settles the timer and the half-written name together. While a name is
 * being written, leaving with the pointer closes nothing.
 */
import { useAtomValue, useStore } from "jotai";
import { Folder, Plus } from "lucide-react";
import { Popover } from "radix-ui";
import { useEffect, useRef, useState, type ReactNode } from "react";
import { useAction } from "../../../lib/use-action";
import { currentWorkspaceIdAtom } from "../../../state/agents";
import { floatingSurface } from "../../../ui/floating";
import { IconButton } from "../../../ui/icon-button";
import { TextField } from "../../../ui/text-field";
import { chooseWorkspace, createWorkspace } from "./change-workspace";
import { sortedWorkspacesAtom } from "./workspace-order";

/**
 * Time to cross the gap of 8 pixels between anchor and popover. Entering either within these 150
 * ms cancels the close.
 */
const CLOSE_DELAY_MS = 150;

/** While the list is put away, resting on the rail's Agent button shows the projects. */
export function ProjectHoverMenu({ children }: { children: ReactNode }) {
  const store = useStore();
  const workspaces = useAtomValue(sortedWorkspacesAtom).filter(({ archived }) => !archived);
  const currentId = useAtomValue(currentWorkspaceIdAtom);
  const [isOpen, setIsOpen] = useState(false);
  /** Of a new project, while the person writes it. */
  const [name, setName] = useState<string>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A pending close must not fire after the component is gone.
  useEffect(() => () => clearTimeout(timer.current), []);

  function show(isShown: boolean): void {
    // Without this, the timer started on leaving the anchor would close the popover after the
    // pointer had reached it.
    clearTimeout(timer.current);
    setIsOpen(isShown);
    // Closing drops an unfinished name, so the next opening starts without the form.
    if (!isShown) setName(undefined);
  }
  const create = useAction("创建失败", async (wanted: string) => {
    // Puts the form away before creation starts; the name lives on in `wanted`. An empty name ends
    // there and leaves the popover open, while a successful creation closes it.
    setName(undefined);
    if (!wanted) return;
    await createWorkspace(store, wanted);
    show(false);
  });
  const hover = {
    onPointerEnter: () => show(true),
    onPointerLeave() {
      // The third argument is passed on, so the timer calls `show(false)`. With the name field
      // open no timer starts, and the text survives a stray pointer.
      if (name === undefined) timer.current = setTimeout(show, CLOSE_DELAY_MS, false);
    },
  };

  return (
    <Popover.Root open={isOpen} onOpenChange={show}>
      <Popover.Anchor {...hover} className="flex" onClickCapture={() => show(false)}>
        {children}
      </Popover.Anchor>
      <Popover.Portal>
        <Popover.Content
          {...hover}
          aria-label="项目"
          side="right"
          align="start"
          sideOffset={8}
          collisionPadding={8}
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          className={`${floatingSurface} w-56 p-1`}
        >
          <header className="flex h-8 items-center justify-between pl-2 text-caption text-muted-foreground">
            Agent 模式 · 项目
            <IconButton size="small" label="新建项目" icon={<Plus />} onClick={() => setName("")} />
          </header>
          <div className="max-h-80 overflow-y-auto">
            {workspaces.map(({ id, name }) => (
              <button
                key={id}
                type="button"
                aria-current={id === currentId ? "location" : undefined}
                className={`flex h-8 w-full items-center gap-2 rounded-md px-2 text-left text-control transition-colors hover:bg-hover focus-visible:-outline-offset-2 ${id === currentId ? "bg-selected font-medium" : ""}`}
                onClick={() => {
                  show(false);
                  chooseWorkspace(store, id);
                }}
              >
                <Folder aria-hidden className="size-4 shrink-0 text-muted-foreground" />
                <span className="min-w-0 one-line">{name}</span>
              </button>
            ))}
          </div>
          {name !== undefined && (
            <form
              className="p-1"
              onBlur={() => setName(undefined)}
              onSubmit={(event) => {
                // Keeps the browser from submitting the form itself, which would load a page.
                event.preventDefault();
                create.run(name.trim());
              }}
            >
              <TextField
                autoFocus
                aria-label="托管项目名称"
                placeholder="项目名称..."
                maxLength={50}
                value={name}
                onChange={setName}
              />
            </form>
          )}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
