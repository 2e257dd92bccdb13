/** Whether a command is meant to go on until somebody ends it. What listens on a port is found out later anyway. */

const SCRIPT = String.raw`(?:dev|start|serve|server|preview|watch|storybook)(?::\S+)?`;
const SERVICES = [
  String.raw`(?:npm|pnpm|yarn|bun|deno)(?: run| task)? ${SCRIPT}`,
  String.raw`vite(?: (?:dev|serve|preview))?(?= -|$)`,
  String.raw`(?:next|nuxt|astro|remix|ng|hugo|jekyll|mkdocs|webpack|wrangler|rails|ollama|php artisan) (?:dev|start|serve|server)`,
  String.raw`(?:nodemon|http-server|live-server|serve|uvicorn|gunicorn|redis-server|webpack-dev-server|php -S)`,
  String.raw`(?:flask|streamlit) run|jupyter[ -](?:lab|notebook)`,
  String.raw`python[\d.]* (?:-u )?(?:-m (?:http\.server|uvicorn|flask run)|manage\.py runserver)`,
  String.raw`(?:node|bun|tsx|python[\d.]*) (?:\S*[\\/])?server\.\w+`,
  String.raw`docker[ -]compose up(?!.* (?:-d|--detach)\b)|tail -[fF]|.* --watch`,
].map((source) => new RegExp(String.raw`^(?:${source})(?: |$)`));

const LEADING = /^(?:[({] ?|(?:\w+=\S*|nohup|exec|setsid|npx(?: -y)?|uv run) )+/;

export function looksLikeService(command: string): boolean {
  return command
    .split(/[;&|\n]+|\d?>/)
    .map((step) => step.trim().replace(/\s+/g, " ").replace(LEADING, ""))
    .some((step) => SERVICES.some((service) => service.test(step)));
}

/** Such a command's shell lets go of something and does not wait for it, so its exit says nothing of that work. */
export const detachesItself = (command: string): boolean =>
  /(?<![&|])&(?=[\s)]|$)(?![^]*\bwait\b)/.test(command.replace(/\\.|"[^"]*"|'[^']*'|<<[^]*/g, "_"));
