/** Rows that stand in for a list until it has been read. */
export function SkeletonRows({ count = 3 }: { count?: number }) {
  return (
    <div role="status" aria-label="正在加载" className="animate-appear-late">
      {Array.from({ length: count }, (_, index) => (
        <div key={index} className="flex items-center gap-3 px-4 py-3">
          <span className="size-5 shrink-0 animate-pulse rounded-sm bg-muted" />
          <span className="h-3 animate-pulse rounded-sm bg-muted" style={{ width: `${60 - ((index * 17) % 30)}%` }} />
        </div>
      ))}
    </div>
  );
}
