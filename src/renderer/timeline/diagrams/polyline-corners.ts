/**
 * Rewrites self-closing polylines in SVG text as paths with rounded corners. Each inner point
 * becomes a straight line that stops short of the corner and a quadratic curve that uses the
 * corner as its control point. The other attributes are carried over, and an element with fewer
 * than three readable points stays as it was.
 */
type Point = readonly [x: number, y: number];

const largestRadius = 10;
const short = (value: number) => String(Math.round(value * 100) / 100);
const text = ([x, y]: Point) => `${short(x)},${short(y)}`;
const distance = (a: Point, b: Point) => Math.hypot(b[0] - a[0], b[1] - a[1]);

/** The point that lies `length` away from `from` on the way to `to`. */
function towards(from: Point, to: Point, length: number): Point {
  const share = length / distance(from, to);
  return [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
}

/** Lines between nodes turn in curves instead of corners. */
export function roundPolylineCorners(svg: string): string {
  return svg.replace(/<polyline\b([^>]*?)\/>/g, (element, attributes: string) => {
    const points = readPoints(/\spoints="([^"]*)"/.exec(attributes)?.[1] ?? "");
    if (points.length < 3) return element;
    const outline = [`M${text(points[0]!)}`];
    for (let index = 1; index < points.length - 1; index++) {
      const [before, corner, after] = points.slice(index - 1, index + 2) as [Point, Point, Point];
      const lengths = [distance(before, corner), distance(corner, after)];
      // Also keeps `towards` from dividing by zero when two points coincide.
      if (Math.min(...lengths) < 1) continue;
      // Half a side at most, so curves at both its ends cannot overlap: sides of 4 and 30 give a
      // radius of 2.
      const radius = Math.min(largestRadius, ...lengths.map((length) => length / 2));
      outline.push(`L${text(towards(corner, before, radius))}`);
      outline.push(`Q${text(corner)} ${text(towards(corner, after, radius))}`);
    }
    outline.push(`L${text(points.at(-1)!)}`);
    return `<path${attributes.replace(/\spoints="[^"]*"/, ` d="${outline.join(" ")}"`)}/>`;
  });
}

function readPoints(list: string): Point[] {
  return list
    .trim()
    .split(/\s+/)
    .map((pair) => pair.split(",").map((part) => (part === "" ? NaN : Number(part))))
    .filter((pair) => pair.length === 2 && pair.every(Number.isFinite))
    .map(([x, y]) => [x!, y!]);
}
