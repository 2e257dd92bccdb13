import { version } from "../../lib/version";
import { ThemePicker } from "./theme/theme-picker";

export function MainLayout() {
  return (
    <main className="grid h-full place-items-center">
      {/* The word stands where the boot sheet showed it, so that nothing jumps when the sheet leaves. */}
      <div className="relative text-center">
        <h1 className="font-word text-word italic">Riziro</h1>
        <p className="absolute top-full left-1/2 mt-4 w-max -translate-x-1/2 text-reading text-muted-foreground">
          这里将是你与智能体一起工作的地方。
        </p>
      </div>
      <footer className="fixed inset-x-0 bottom-0 flex items-center justify-between px-6 py-4 text-control text-muted-foreground">
        <span className="tabular-nums">版本 {version}</span>
        <ThemePicker />
      </footer>
    </main>
  );
}
