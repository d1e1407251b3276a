// The rooms of src/ stand in the order of ARCHITECTURE.md's table. A file imports only from its own room and
// from rooms above it, and within a room no two files import each other in a circle. Files that the document names exist.
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const source = join(root, "src");
const architecture = readFileSync(join(root, "ARCHITECTURE.md"), "utf8");
const rooms = [...architecture.matchAll(/^\| `([a-z]+)\/` +\|/gm)].map((match) => match[1]);

const files = readdirSync(source, { recursive: true, encoding: "utf8" })
  .filter((name) => /\.tsx?$/.test(name) && !name.endsWith(".d.ts"))
  .map((name) => join(source, name));

function resolveImport(from, specifier) {
  const base = specifier.startsWith("@/")
    ? join(source, specifier.slice(2))
    : specifier.startsWith(".")
      ? join(dirname(from), specifier)
      : null;
  if (base === null) return null;
  const candidates = [base, `${base}.ts`, `${base}.tsx`];
  return candidates.find((path) => existsSync(path) && statSync(path).isFile()) ?? null;
}

const roomOf = (file) => relative(source, file).split("/")[0];
const nameOf = (file) => relative(root, file);
const complaints = [];
const importsOf = new Map();

for (const [, path] of architecture.matchAll(/`([\w-]+\/[\w/.-]+\.\w+)`/g)) {
  if (!existsSync(join(source, path)) && !existsSync(join(root, path)))
    complaints.push(`ARCHITECTURE.md names ${path}, which is not there`);
}

for (const file of files) {
  const text = readFileSync(file, "utf8");
  const room = roomOf(file);
  if (!rooms.includes(room)) complaints.push(`${nameOf(file)}: the room ${room}/ is not in ARCHITECTURE.md`);
  const sameRoom = [];
  for (const [, typeOnly, specifier] of text.matchAll(
    /^(?:import|export)( type)?\b[^"';]*?["']([^"']+)["']|\bimport\("([^"]+)"\)/gm,
  )) {
    const target = specifier && resolveImport(file, specifier);
    if (!target) continue;
    const targetRoom = roomOf(target);
    if (rooms.indexOf(targetRoom) > rooms.indexOf(room)) {
      complaints.push(`${nameOf(file)} imports ${nameOf(target)}, from a room that stands below its own`);
    }
    if (targetRoom === room && !typeOnly) sameRoom.push(target);
  }
  importsOf.set(file, sameRoom);
}

const finished = new Set();
function findCircle(file, path) {
  if (finished.has(file)) return;
  const start = path.indexOf(file);
  if (start >= 0) {
    complaints.push(`circle: ${[...path.slice(start), file].map(nameOf).join(" → ")}`);
    return;
  }
  for (const target of importsOf.get(file) ?? []) findCircle(target, [...path, file]);
  finished.add(file);
}
for (const file of files) findCircle(file, []);

for (const complaint of complaints) console.error(complaint);
if (complaints.length > 0) process.exit(1);
