import http from "node:http";
import https from "node:https";
import net, { type AddressInfo, type Socket } from "node:net";
import { WebSocketServer } from "ws";
import { makeCertificate } from "./certificate";
import { answer, type Host } from "./host";

/** One port where every host of a world answers, told apart by the Host header. */
export interface Door {
  kind: "plain" | "tls";
  port: number;
  /** Opens the same port at another address of this machine, where the system has it. */
  openAt(address: string): Promise<boolean>;
  /** Asked for, but played by nobody: each name once. */
  strangers: Set<string>;
  close(): Promise<void>;
}

export async function openDoor(
  kind: "plain" | "tls",
  findHost: (name: string) => Host | undefined,
  port = 0,
): Promise<Door> {
  const server = kind === "tls" ? https.createServer(makeCertificate()) : http.createServer();
  const sockets = new Set<Socket>();
  const strangers = new Set<string>();
  const webSockets = new WebSocketServer({ noServer: true });

  const hostOf = (request: http.IncomingMessage) => {
    const name = (request.headers.host ?? "").replace(/:\d+$/, "").toLowerCase();
    const host = findHost(name);
    if (!host) strangers.add(name);
    return host?.down ? undefined : host;
  };

  server.on("connection", (socket: Socket) => {
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket));
  });
  server.on("request", async (request: http.IncomingMessage, response: http.ServerResponse) => {
    const host = hostOf(request);
    if (!host) {
      request.socket.destroy();
      return;
    }
    try {
      await host.request(request, response);
    } catch (error) {
      console.error(`${request.headers.host}${request.url}:`, error);
      if (!response.headersSent) answer(response, 500, String(error));
      else response.destroy();
    }
  });
  server.on("upgrade", (request: http.IncomingMessage, socket: Socket, head: Buffer) => {
    const host = hostOf(request);
    if (host?.connect)
      webSockets.handleUpgrade(request, socket, head, (webSocket) => host.connect?.(webSocket));
    else socket.destroy();
  });

  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", resolve);
  });
  const ownPort = (server.address() as AddressInfo).port;
  const furtherDoors = new Set<net.Server>();
  return {
    kind,
    port: ownPort,
    strangers,
    openAt: (address) =>
      new Promise((resolve) => {
        // As web servers have it: else the end of an answer in several pieces may come 40 ms late.
        const further = net.createServer({ noDelay: true }, (socket) => server.emit("connection", socket));
        further.once("error", () => resolve(false));
        further.listen(ownPort, address, () => resolve(true));
        furtherDoors.add(further);
      }),
    close: () =>
      new Promise((resolve) => {
        for (const further of furtherDoors) further.close();
        server.close(() => resolve());
        for (const socket of sockets) socket.destroy();
      }),
  };
}
