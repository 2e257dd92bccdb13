import { ArrowLeft } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../ui/button";
import { ScrollRegion } from "../../ui/scroll-region";
import { SearchField } from "../../ui/search-field";

/** "standard" keeps lines readable in a wide window, "narrow" is for forms. */
type PageWidth = "narrow" | "standard" | "full";

const widths: Record<PageWidth, string> = {
  narrow: "mx-auto w-full max-w-236 px-4 sm:px-6 lg:px-8",
  standard: "mx-auto w-full max-w-360 px-4 sm:px-6 lg:px-8",
  full: "w-full px-4 sm:px-6 lg:px-8",
};

interface FullScreenFrameProps {
  /** The page's name for the keyboard, which leads into it and inside it. */
  region: string;
  /** The page's name for people who listen. */
  label: string;
  children: ReactNode;
}

/** A page that takes the place of the tabs, beside the rail. */
export function FullScreenFrame({ region, label, children }: FullScreenFrameProps) {
  return (
    <div
      data-riziro-navigation-region={region}
      role="region"
      aria-label={label}
      tabIndex={-1}
      className="@container relative flex h-full flex-col overflow-hidden outline-none"
    >
      {children}
    </div>
  );
}

interface FullScreenHeaderProps {
  title: string;
  subtitle?: string;
  back?: { label: string; onClick(): void };
  /** Small things that belong to the title, a count for example. */
  meta?: ReactNode;
  /** At the right end: search, the workspace. */
  actions?: ReactNode;
  width?: PageWidth;
  /** Where the tour points. */
  tourId?: string;
}

export function FullScreenHeader({
  title,
  subtitle,
  back,
  meta,
  actions,
  width = "standard",
  tourId,
}: FullScreenHeaderProps) {
  return (
    <header
      data-tour={tourId}
      className={`${widths[width]} flex shrink-0 flex-wrap items-center gap-x-3 gap-y-2 pt-4 pb-3`}
    >
      {back && (
        // The button's arrow, and not its ground, stands in line with what is below.
        <span className="-ml-3 flex">
          <Button kind="quiet" icon={<ArrowLeft />} aria-label={back.label} title={back.label} onClick={back.onClick}>
            返回
          </Button>
        </span>
      )}
      <h1 className="text-title font-semibold">{title}</h1>
      {meta}
      {subtitle && <p className="min-w-0 truncate text-control text-muted-foreground">{subtitle}</p>}
      {actions && <div className="ml-auto flex flex-wrap items-center justify-end gap-2">{actions}</div>}
    </header>
  );
}

export function FullScreenToolbar({ width = "standard", children }: { width?: PageWidth; children: ReactNode }) {
  return <div className={`${widths[width]} flex shrink-0 flex-wrap items-center gap-2 pb-4`}>{children}</div>;
}

interface FullScreenBodyProps {
  width?: PageWidth;
  /** Without it the page says itself what scrolls. */
  scroll?: boolean;
  tourId?: string;
  children: ReactNode;
}

export function FullScreenBody({ width = "standard", scroll = false, tourId, children }: FullScreenBodyProps) {
  if (!scroll) {
    return (
      <div data-tour={tourId} className={`${widths[width]} flex min-h-0 flex-1 flex-col`}>
        {children}
      </div>
    );
  }
  return (
    <ScrollRegion className="min-h-0 flex-1">
      <div data-tour={tourId} className={`${widths[width]} pb-10`}>
        {children}
      </div>
    </ScrollRegion>
  );
}

interface FullScreenSearchBoxProps {
  value: string;
  onChange(text: string): void;
  placeholder: string;
  /** For screen readers, where the placeholder does not say it. */
  label?: string;
  onSubmit?(): void;
  submitLabel?: string;
  /** The keyboard finds the field by it. */
  searchId?: string;
}

export function FullScreenSearchBox({
  value,
  onChange,
  placeholder,
  label = placeholder,
  onSubmit,
  submitLabel,
  searchId,
}: FullScreenSearchBoxProps) {
  return (
    <div className="flex w-full items-center gap-2 sm:w-auto">
      <div className="w-full sm:w-60">
        <SearchField
          label={label}
          placeholder={placeholder}
          value={value}
          onChange={onChange}
          data-view-search={searchId}
          onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && onSubmit?.()}
        />
      </div>
      {onSubmit && submitLabel && <Button onClick={onSubmit}>{submitLabel}</Button>}
    </div>
  );
}
