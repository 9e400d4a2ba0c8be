import { type ClientRequest, request as overHttp } from "node:http";
import { request as overHttps, type RequestOptions } from "node:https";

/** `net.request`, as far as the updater library uses it: it follows a redirect by itself when it is given one. */
export function request({
  session: _session,
  ...options
}: RequestOptions & { session?: unknown }): ClientRequest {
  return (options.protocol === "http:" ? overHttp : overHttps)(options);
}
