/** Pages, hosts and phones all have it, though their types differ. */
interface ParsedUrl {
  href: string;
  protocol: string;
  username: string;
  password: string;
  host: string;
  hostname: string;
  port: string;
  pathname: string;
  search: string;
  searchParams: { keys(): Iterable<string>; get(name: string): string | null; set(name: string, value: string): void };
}
declare const URL: { parse(text: string): ParsedUrl | null };

export const parseUrl = (text: string): ParsedUrl | null => URL.parse(text);
