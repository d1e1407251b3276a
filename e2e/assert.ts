import strict from "node:assert/strict";

/**
 * Node's assertions, but for `assert(value)` without a text: there Node looks for one in the source, which it can't read
 * as it runs. That took up to a minute, in which nothing in the journey's world answered.
 */
const assert: typeof strict = Object.assign(
  (value: unknown, message: string | Error = "What was expected does not hold") => strict(value, message),
  strict,
);

export default assert;
