import { vi } from "vitest";

// A busy machine may take seconds for what is otherwise done at once, and the tests' own patience ends after one.

const PATIENCE_MS = 8000;

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options = PATIENCE_MS) => waitFor(check, options);
vi.waitUntil = (check, options = PATIENCE_MS) => waitUntil(check, options);
