/** For one letter in three may be wrong, missing, too many or in its neighbour's place. */
const MISTYPED_SHARE = 0.35;

/** One mistake leaves one of the first two letters near its place; this soon rules out nearly all words of a long list. */
function beginsAlike(typed: string, word: string): boolean {
  const [first, second] = typed;
  return (
    first === word[0] || first === word[1] || (second !== undefined && word.slice(0, 3).includes(second))
  );
}

/** Whether somebody who typed this may have meant the word, or its beginning. */
export function isNearlyWord(typed: string, word: string): boolean {
  const allowed = Math.floor(typed.length * MISTYPED_SHARE);
  if (word.length < typed.length - allowed || !beginsAlike(typed, word)) return false;
  // Each row tells how many mistakes lead from the letters typed so far to each beginning of the word.
  const longest = Math.min(word.length, typed.length + allowed);
  let beforeLast: number[] = [];
  let last = Array.from({ length: longest + 1 }, (_, at) => at);
  for (let i = 1; i <= typed.length; i++) {
    const row = [i];
    for (let at = 1; at <= longest; at++) {
      const isSame = typed[i - 1] === word[at - 1];
      let mistakes = Math.min(
        (last[at - 1] ?? 0) + (isSame ? 0 : 1),
        (last[at] ?? 0) + 1,
        (row[at - 1] ?? 0) + 1,
      );
      if (at > 1 && typed[i - 1] === word[at - 2] && typed[i - 2] === word[at - 1])
        mistakes = Math.min(mistakes, (beforeLast[at - 2] ?? 0) + 1);
      row.push(mistakes);
    }
    if (Math.min(...row) > allowed) return false;
    beforeLast = last;
    last = row;
  }
  return Math.min(...last) <= allowed;
}
