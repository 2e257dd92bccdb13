/*
 * Covers the window with the first steps: a welcome, an optional tour, a check of the environment
 * on Windows and an offer to import data. One step value picks what is shown, and each step gets
 * callbacks that move it on or finish the whole. Finishing goes through a single action, which
 * saves that the person has been here before it tells the caller. The tour fills the view by
 * itself, while the other steps share a frame with a header and a progress bar.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { MonitorSmartphone, Users } from "lucide-react";
import { useId, useState, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { EnvironmentCheckPanel } from "../../controls/environment/environment-check-panel";
import { migrationImportOpenAtom } from "../../state/backup/import";
import { windowsShellReadyAtom } from "../../state/environment";
import { Button } from "../../ui/button";
import { FeatureTour } from "./feature-tour";
import { PaperBackdrop } from "./paper-backdrop";

/**
 * The tour is reached only by choice from the welcome, or as the initial step.
 */
type Step = "welcome" | "featureTour" | "environment" | "migration";

interface OnboardingViewProps {
  /**
   * Called once finishing has succeeded, whether by the last step, by skipping or by beginning at
   * once.
   */
  onComplete(): void;
  /**
   * Read at mount only; a later change does not move the view.
   */
  initialStep?: Step;
  /** Not when somebody only wants to see it once more. */
  persistCompletion?: boolean;
}

/** What a newcomer sees instead of the window, until they want to begin. */
export function OnboardingView({ onComplete, initialStep = "welcome", persistCompletion = true }: OnboardingViewProps) {
  const [step, setStep] = useState(initialStep);
  // The platform cannot change while the app runs, so it is asked for once.
  const [isWindows] = useState(() => desktopAPI.getPlatformInfo().platform === "win32");
  // The setting is saved first. If that fails, onComplete is not reached and the current step
  // stays, so the person can try again.
  const finish = useAction("没能记下已经看过，请重试", async () => {
    if (persistCompletion) await desktopAPI.updateSettings({ onboardingCompleted: true });
    onComplete();
  });
  // The environment check is for Windows alone; elsewhere the tour leads straight to the import.
  // Skipping the tour comes here too, so it skips only the tour and not the steps after it.
  const afterTour = () => setStep(isWindows ? "environment" : "migration");
  // Windows counts welcome, environment and migration, the others only welcome and migration. The
  // tour is not counted. The frame's skip button, unlike the tour's, finishes everything.
  const frame = { stepCount: isWindows ? 3 : 2, onSkip: finish.run };

  // Migration is the last step on either path, so its index is taken from the count: 2 of 3 on
  // Windows, 1 of 2 elsewhere.
  return (
    <div data-browser-blocking className="fixed inset-0 z-40 bg-background">
      <PaperBackdrop drift />
      {step === "featureTour" && (
        <FeatureTour
          onNext={afterTour}
          onSkip={afterTour}
          finishLabel={isWindows ? "下一步：环境检测" : "下一步：导入数据"}
        />
      )}
      {step === "welcome" && (
        <OnboardingStepFrame {...frame} stepIndex={0} stepLabel="欢迎">
          <Welcome onLook={() => setStep("featureTour")} onBegin={finish.run} isBusy={finish.isBusy} />
        </OnboardingStepFrame>
      )}
      {step === "environment" && (
        <OnboardingStepFrame {...frame} stepIndex={1} stepLabel="环境检查">
          <EnvironmentStep onNext={() => setStep("migration")} />
        </OnboardingStepFrame>
      )}
      {step === "migration" && (
        <OnboardingStepFrame {...frame} stepIndex={frame.stepCount - 1} stepLabel="导入数据">
          <MigrationStep onFinish={finish.run} isBusy={finish.isBusy} />
        </OnboardingStepFrame>
      )}
    </div>
  );
}

interface OnboardingStepFrameProps {
  /**
   * Counts from zero and stays below stepCount.
   */
  stepIndex: number;
  stepCount: number;
  stepLabel: string;
  onSkip(): void;
  children: ReactNode;
}

/**
 * Gives a step its header, its way out and its progress, and centres the content in a part that
 * scrolls by itself when the window is too low.
 */
function OnboardingStepFrame({ stepIndex, stepCount, stepLabel, onSkip, children }: OnboardingStepFrameProps) {
  // Bars up to and including the current step are filled: index 1 of 3 fills two. They are hidden
  // from screen readers, which get the step's name from the section's label instead.
  return (
    <section aria-label={stepLabel} className="relative flex h-full flex-col px-6 py-5 lg:px-10">
      <header className="flex items-center gap-3 text-control">
        <span className="font-word text-title italic">Riziro</span>
        <span className="flex-1 text-muted-foreground">{stepLabel}</span>
        <Button kind="quiet" onClick={onSkip}>
          跳过设置
        </Button>
      </header>
      {stepCount > 1 && (
        <div aria-hidden className="mt-4 flex gap-2">
          {Array.from({ length: stepCount }, (_, place) => (
            <span
              key={place}
              className={`h-1 flex-1 rounded-full ${place <= stepIndex ? "bg-primary" : "bg-foreground/12"}`}
            />
          ))}
        </div>
      )}
      <div className="grid min-h-0 flex-1 place-items-center overflow-y-auto py-6">{children}</div>
    </section>
  );
}

/**
 * Pairs of a term and what it means. The const assertion keeps them as tuples, so taking them
 * apart gives two strings that are surely there.
 */
const terms = [
  ["Agent", "拆步骤、改文件、交付结果"],
  ["Chat", "轻问答，不绑工作区"],
  ["工作区", "文件、记忆、技能各自独立"],
] as const;

/** Each step gives the focus to the button that leads on, whose description is what the step says. */
const leadingOn = (textId: string) => ({ kind: "primary", autoFocus: true, "aria-describedby": textId }) as const;

/**
 * Offers the tour as the main way and beginning at once as the other. Only the second button shows
 * isBusy, because only it waits for the setting to be saved; looking just changes the step.
 */
function Welcome({ onLook, onBegin, isBusy }: { onLook(): void; onBegin(): void; isBusy: boolean }) {
  // Ties the heading and text to the focused button, so a screen reader can tell them as soon as
  // the step appears.
  const textId = useId();
  return (
    <div className="w-full max-w-140 rounded-lg bg-popover p-8 shadow-floating">
      <div className="flex items-center gap-3">
        <span className="grid size-10 place-items-center rounded-md bg-primary font-word text-title text-primary-foreground italic">
          R
        </span>
        <span className="text-body font-medium">Riziro</span>
      </div>
      <div id={textId}>
        <h1 className="mt-6 text-greeting font-semibold">把事交给它，拿结果回来</h1>
        <p className="mt-2 text-reading text-muted-foreground">
          {"通用 Agent：能聊天，也能读你的文件、跑命令、按计划把事做完。"}
          {"先用一分钟看看它能做什么；不想看也可以直接开始，之后随时在设置里重播。"}
        </p>
      </div>
      <div className="mt-6 flex flex-wrap gap-2">
        <Button {...leadingOn(textId)} onClick={onLook}>
          看看能做什么
        </Button>
        <Button isBusy={isBusy} onClick={onBegin}>
          直接开始
        </Button>
      </div>
      <dl className="mt-8 grid grid-cols-3 gap-4 border-t border-border pt-5 text-control max-sm:grid-cols-1">
        {terms.map(([term, description]) => (
          <div key={term}>
            <dt className="font-medium">{term}</dt>
            <dd className="mt-0.5 text-balance break-keep text-muted-foreground">{description}</dd>
          </div>
        ))}
      </dl>
    </div>
  );
}

/**
 * Shows the check and lets the person go on whatever it finds. Readiness changes only the words on
 * the button, from skipping the check to the next step, and never disables it.
 */
function EnvironmentStep({ onNext }: { onNext(): void }) {
  // Read from shared state, so the label follows while this step is open.
  const isReady = useAtomValue(windowsShellReadyAtom);
  const textId = useId();
  return (
    <div className="flex w-full max-w-160 flex-col gap-4 rounded-lg bg-popover p-8 shadow-floating">
      <div id={textId}>
        <h1 className="text-greeting font-semibold">先检查运行环境</h1>
        <p className="mt-1 text-reading text-muted-foreground">
          Riziro 在 Windows 上需要 Git Bash 或 WSL 才能执行命令。检测不通过也可以先用 Chat。
        </p>
      </div>
      <EnvironmentCheckPanel />
      <div className="flex justify-end">
        <Button {...leadingOn(textId)} onClick={onNext}>
          {isReady ? "下一步：导入数据" : "跳过环境检测"}
        </Button>
      </div>
    </div>
  );
}

/**
 * Two ways to say where a file comes from. They differ only in icon and words; the title is the
 * key, so no two may be the same.
 */
const sources = [
  {
    icon: <MonitorSmartphone />,
    title: "从我的其他设备迁移",
    hint: "导入原设备导出的 .riziro-backup",
  },
  {
    icon: <Users />,
    title: "导入同事的配置",
    hint: "使用对方导出的 .riziro-share 文件",
  },
];

/**
 * Offers the import and ends the first steps. Importing is not required, and both buttons at the
 * bottom finish in the same way.
 */
function MigrationStep({ onFinish, isBusy }: { onFinish(): void; isBusy: boolean }) {
  // Both sources set the same atom to true and pass on nothing about which was picked. The step
  // itself stays as it is, so finishing still takes one of the buttons or the frame's skip.
  const openImport = useSetAtom(migrationImportOpenAtom);
  const textId = useId();
  return (
    <div className="flex w-full max-w-140 flex-col gap-4 rounded-lg bg-popover p-8 shadow-floating">
      <div id={textId}>
        <h1 className="text-greeting font-semibold">要导入已有的配置吗？</h1>
        <p className="mt-1 text-reading text-muted-foreground">
          已经在别处用过 Riziro，或者同事有一份配好的环境？导入后会话、Skills、模型渠道和偏好设置都能接着用。
        </p>
      </div>
      {sources.map(({ icon, title, hint }) => (
        <button
          key={title}
          type="button"
          onClick={() => openImport(true)}
          className="flex items-center gap-3 rounded-md border border-border px-4 py-3 text-start transition-colors hover:bg-hover active:bg-pressed"
        >
          <span className="flex shrink-0 text-primary *:size-5">{icon}</span>
          <span className="min-w-0">
            <span className="block text-body font-medium">{title}</span>
            <span className="block text-control text-muted-foreground">{hint}</span>
          </span>
        </button>
      ))}
      <div className="flex flex-wrap gap-2">
        <Button {...leadingOn(textId)} isBusy={isBusy} onClick={onFinish}>
          开始使用
        </Button>
        <Button kind="quiet" onClick={onFinish}>
          先空着
        </Button>
      </div>
    </div>
  );
}
