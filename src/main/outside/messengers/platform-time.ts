import type { HttpClient } from "@riziro/desktop/network";

/**
 * What time it is where people write: platforms say so with their answers. This computer's clock may be minutes off, and
 * could not tell whether something was written before or after a moment here.
 */
export function withPlatformTime(http: HttpClient): { http: HttpClient; platformTime(): number } {
  let aheadMs = 0;
  return {
    http: {
      ...http,
      async send(request) {
        const answer = await http.send(request);
        const told = Date.parse(String(answer.headers.date));
        // What is only fetched may have lain in a cache, with the time of that day.
        if (request.method === "POST" && !Number.isNaN(told)) aheadMs = told - Date.now();
        return answer;
      },
    },
    platformTime: () => Date.now() + aheadMs,
  };
}
