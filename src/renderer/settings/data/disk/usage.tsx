/*
 * Draws the total, a bar of segments and a list of all categories. Bar and list take a colour by
 * the place in the same array, which is what makes a segment match its line.
 */
import { sizeText } from "@riziro/shared";
import type { StorageOverview } from "@riziro/shared/messages";
import { Tooltip } from "../../../ui/tooltip";

/**
 * Four hues in three strengths, the full ones first, so that neighbours differ in hue.
 */
const colours = [
  "bg-primary",
  "bg-violet",
  "bg-success",
  "bg-warning",
  "bg-primary/65",
  "bg-violet/65",
  "bg-success/65",
  "bg-warning/65",
  "bg-primary/35",
  "bg-violet/35",
  "bg-success/35",
  "bg-warning/35",
];
/**
 * Starts over after the last one: with 12 colours, place 13 has the colour of place 1.
 */
const colourAt = (place: number) => colours[place % colours.length];
/** A thinner segment could not be seen. */
const LEAST_SHARE = 0.005;

/** How much there is in all, and what it is made of. */
export function Usage({ categories, totalBytes }: StorageOverview) {
  return (
    <div className="flex flex-col gap-3 px-4 py-3">
      <p className="text-control text-muted-foreground">
        共使用 <strong className="text-body font-semibold text-foreground tabular-nums">{sizeText(totalBytes)}</strong>
      </p>
      <div aria-hidden className="flex h-2.5 gap-px overflow-hidden rounded-full bg-muted">
        {categories.map(({ key, label, bytes }, place) => {
          // A total of 0 would make this NaN; a share of 0 leaves the bar empty.
          const share = totalBytes > 0 ? bytes / totalBytes : 0;
          // Leaves the bar only, not the list. Of 1000 bytes, 4 are a share of 0.004 and get no
          // segment, while 50 get a width of 5%. The place still counts, so later colours do not
          // shift.
          if (share < LEAST_SHARE) return null;
          return (
            <Tooltip key={key} text={`${label}: ${sizeText(bytes)}`}>
              <div className={`h-full ${colourAt(place)}`} style={{ width: `${share * 100}%` }} />
            </Tooltip>
          );
        })}
      </div>
      <ul aria-label="各类数据的用量" className="grid grid-cols-[repeat(auto-fit,minmax(15rem,1fr))] gap-x-8 gap-y-1.5">
        {categories.map(({ key, label, bytes }, place) => (
          <li key={key} className="flex items-center gap-2 text-caption">
            <span aria-hidden className={`size-2 shrink-0 rounded-full ${colourAt(place)}`} />
            <span className="min-w-0 flex-1 truncate">{label}</span>
            <span className="text-muted-foreground tabular-nums">{sizeText(bytes)}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}
