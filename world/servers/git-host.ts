import { spawn } from "node:child_process";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { openOnLoopback } from "./server.ts";

/** What keeps git's host from serving: an error of its own, no answer at all, or a connection that breaks half-way. */
type Trouble = { status: number } | "silent" | "cut" | null;

/** Serves the git repositories in a folder as a code host does, and fails like one when asked to. */
export async function startGitHost(folder: string) {
  const host = { trouble: null as Trouble, troubled: /./ };
  const server = createServer((request, response) => {
    const trouble = host.troubled.test(request.url ?? "") ? host.trouble : null;
    if (trouble === "silent") request.socket.destroy();
    else if (trouble && trouble !== "cut") response.writeHead(trouble.status).end();
    else serve(folder, request, response, trouble === "cut" && request.method === "POST");
  });
  const { address, close } = await openOnLoopback(server);
  return Object.assign(host, { url: (name: string) => `${address}/${name}`, close });
}

/** Git's own program for web servers answers; a pack is cut in the middle. */
function serve(folder: string, request: IncomingMessage, response: ServerResponse, cut: boolean): void {
  const { pathname, searchParams } = new URL(request.url ?? "/", "http://localhost");
  const { headers, method = "GET" } = request;
  const backend = spawn("git", ["http-backend"], {
    env: {
      ...process.env,
      GIT_PROJECT_ROOT: folder,
      GIT_HTTP_EXPORT_ALL: "1",
      GIT_PROTOCOL: String(headers["git-protocol"] ?? ""),
      PATH_INFO: pathname,
      QUERY_STRING: String(searchParams),
      REQUEST_METHOD: method,
      CONTENT_TYPE: headers["content-type"],
      HTTP_CONTENT_ENCODING: headers["content-encoding"],
    },
  });
  request.pipe(backend.stdin);
  const chunks: Buffer[] = [];
  backend.stdout.on("data", (chunk: Buffer) => chunks.push(chunk));
  backend.on("close", () => {
    const answer = Buffer.concat(chunks);
    const end = answer.indexOf("\r\n\r\n");
    for (const line of answer.toString("latin1", 0, end).split("\r\n")) {
      const [name, value] = line.split(": ") as [string, string];
      if (name === "Status") response.statusCode = Number.parseInt(value, 10);
      else response.setHeader(name, value);
    }
    const body = answer.subarray(end + 4);
    if (!cut || !body.includes("PACK")) response.end(body);
    else response.write(body.subarray(0, body.length / 2), () => setTimeout(() => response.destroy(), 50));
  });
}
