/** Which Skill sounds like a message. Only a guess: it may name one, and never brings its text along. */
interface HintCandidate {
  slug: string;
  name: string;
  description: string;
}

interface LexicalScore {
  slug: string;
  score: number;
  matchedGrams: number;
}

const LONGEST_MESSAGE = 600;
const SHORTEST_MESSAGE = 4;
const [NAME_WEIGHT, DESCRIPTION_WEIGHT] = [2, 1];

/** Chinese has no spaces, so each pair of neighbours is a gram. */
function gramsOf(text: string): Set<string> {
  const runs =
    text
      .normalize("NFKC")
      .toLowerCase()
      .match(/\p{Script=Han}+|[a-z0-9]{2,}/gu) ?? [];
  return new Set(
    runs.flatMap((run) => (/^[a-z0-9]/.test(run) ? run : [...run].slice(1).map((sign, place) => run[place]! + sign))),
  );
}

/** Of names and descriptions, which stay the same from turn to turn. */
const known = new Map<string, ReadonlySet<string>>();
const MOST_KNOWN = 5_000;

function knownGramsOf(text: string): ReadonlySet<string> {
  const grams = known.get(text) ?? gramsOf(text);
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(text, grams);
  return grams;
}

function scoreSkillsLexically(message: string, candidates: readonly HintCandidate[]): LexicalScore[] {
  const query = [...gramsOf(message.trim().slice(0, LONGEST_MESSAGE))];
  if (query.join("").length < SHORTEST_MESSAGE) return [];
  const fields = candidates.map(({ slug, name, description }) => ({
    slug,
    name: knownGramsOf(name),
    description: knownGramsOf(description),
  }));
  const scores = new Map<string, LexicalScore>();
  for (const gram of query) {
    const holders = fields.filter(({ name, description }) => name.has(gram) || description.has(gram));
    const rarity = Math.log(1 + (candidates.length - holders.length + 0.5) / (holders.length + 0.5));
    for (const { slug, name, description } of holders) {
      const { score, matchedGrams } = scores.get(slug) ?? { score: 0, matchedGrams: 0 };
      const weight = Number(name.has(gram)) * NAME_WEIGHT + Number(description.has(gram)) * DESCRIPTION_WEIGHT;
      scores.set(slug, { slug, score: score + rarity * weight, matchedGrams: matchedGrams + 1 });
    }
  }
  return [...scores.values()]
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || (a.slug < b.slug ? -1 : 1));
}

/** A few common words are in many descriptions, so one alone must stand out. */
export function chooseHint<Candidate extends HintCandidate>(
  message: string,
  candidates: readonly Candidate[],
): Candidate | undefined {
  const [best, next] = scoreSkillsLexically(message, candidates);
  const standsOut = best && best.matchedGrams >= 3 && best.score >= 1.3 * (next?.score ?? 0);
  return standsOut ? candidates.find(({ slug }) => slug === best.slug) : undefined;
}
