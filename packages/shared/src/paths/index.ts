export { assertSafePathSegment } from "./safe-segment";
