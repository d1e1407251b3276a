// `npm start`: the outside world in small, and the client on it with every change shown at once.
import { fileURLToPath } from "node:url";
import { createServer } from "vite";
import { type Door, openDoor } from "./doors";
import { answer } from "./host";
import { inhabitants } from "./sample/inhabitants";
import { addSample } from "./sample/sample";
import { World } from "./world";

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));

let world: World | undefined;

// Whoever ends npm ends the shell that it runs this in, which tells nobody.
const shell = process.ppid;
setInterval(() => process.ppid !== shell && process.exit(), 500);
process.on("SIGINT", () => process.exit());
process.on("SIGTERM", () => process.exit());
process.on("exit", () => world?.close());

async function openFirstFreeDoor(port: number): Promise<Door> {
  try {
    return await openDoor("plain", (name) => world?.hosts.get(name), port);
  } catch (error) {
    if (error instanceof Error && "code" in error && error.code === "EADDRINUSE")
      return openFirstFreeDoor(port + 1);
    throw error;
  }
}

const door = await openFirstFreeDoor(4870);
process.env.VITE_WORLD_PORT = String(door.port); // read by built-in-services.ts, here and in the page
const services = await import("./built-in-services");
console.log(
  "Making the people and repositories of the sample world (the first time takes a little longer) …",
);
world = new World(services, door, at(`../.cache/worlds/start-${door.port}`));
await addSample(world);
const { ciCoordinator } = world;
setInterval(() => ciCoordinator.advertise(), 600_000);
world.add(services.DOCUMENTATION_SITE_URL, {
  request: (_, response) => answer(response, 200, "The documentation is not part of the sample world.\n"),
});

const hasScreen = process.platform !== "linux" || Boolean(process.env.DISPLAY ?? process.env.WAYLAND_DISPLAY);
const client = await createServer({ root: at(".."), mode: "world", server: { open: hasScreen } });
await client.listen();
// Links that people share name the product's own address.
const clientAddress = client.resolvedUrls?.local[0] ?? "/";
world.add(services.PRODUCT_WEB_URL, {
  request: ({ url = "/" }, response) =>
    answer(response, 302, "", { location: new URL(url.replace(/^\/+/, "/"), clientAddress).href }),
});
client.printUrls();
console.log("\n  Sign in with the secret key of anyone in the sample world:\n");
for (const { person, fullName } of inhabitants) console.log(`  ${fullName.padEnd(18)}${person.nsec}`);
console.log();
