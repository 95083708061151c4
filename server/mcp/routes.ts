/*
 * Serves HTTP routes that share one McpServers instance for as long as the returned object lives.
 * A call under the strict level takes two requests: the first is answered with an approval token,
 * and the second has that token redeemed before the tool runs. What a tool answers passes through
 * resultText, together with the server's secrets, before it reaches the page.
 */
import { Hono } from 'hono';
import * as v from 'valibot';
import { markOf, mcpServersOf } from '../../common/mcp.ts';
import type { McpCallReply, McpStatusReply, McpTestReply, McpToolsReply } from '../../common/protocol/mcp.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { activeAccessFor, loginOf } from '../agent/access-level.ts';
import { openConsents } from '../agent/consents.ts';
import { readJson, Refused } from '../http.ts';
import { resultText } from './result.ts';
import { secretsOf } from './secrets.ts';
import { type McpSetting, McpServers } from './servers.ts';

const MAX_BODY_BYTES = 8 * 1024 * 1024;

const Call = v.object({
  access: v.optional(v.unknown()),
  server: v.string(),
  tool: v.string(),
  arguments: v.optional(v.record(v.string(), v.unknown()), {}),
  known: v.optional(v.number()),
  approvalToken: v.optional(v.string()),
});
const Test = v.object({ access: v.optional(v.unknown()), server: v.record(v.string(), v.unknown()) });
const Stop = v.object({ server: v.optional(v.string()) });

/** Gives the tools of the user's tool servers, and calls them. */
export function mcpRoutes(setting: McpSetting) {
  const { values } = setting;
  const servers = new McpServers(setting);
  const consents = openConsents();
  const routes = new Hono();

  routes.get(ROUTES.mcpStatus, (c) => c.json({ ok: true, servers: servers.states() } satisfies McpStatusReply));

  routes.get(ROUTES.mcpTools, async (c) => {
    // The level isn't used here, but the call stands first, so that if it throws, no server is
    // asked for its tools.
    activeAccessFor(c.req.query('access'), values);
    const found = await servers.tools(c.req.query('known'), c.req.raw.signal);
    return c.json({ ok: true, ...found } satisfies McpToolsReply);
  });

  routes.post(ROUTES.mcpCall, async (c) => {
    const { access, server, tool, arguments: args, known, approvalToken } = await readJson(c, Call, MAX_BODY_BYTES);
    const pageLeft = c.req.raw.signal;
    const level = activeAccessFor(access, values);
    // A call that can't be made is refused before the user is asked.
    const config = servers.find(server);
    if (!config) throw new Refused(404, 'NO_SERVER', `没有这台 MCP 服务器，或者它已经停用：${server}`);
    // The whole configuration is part of the subject, not just the server's name, so an edit to
    // the command or address between asking and approving yields a different question. The same
    // object goes to both redeem and ask.
    const question = { login: loginOf(c), kind: 'mcp', subject: JSON.stringify([config, tool, args]) };
    // Redeeming comes last in the condition: a token is only spent under the strict level, and an
    // absent or empty one leads straight to a new question.
    if (level === 'strict' && !(approvalToken && consents.redeem(question, approvalToken))) {
      const asking = { needApproval: true, approvalToken: consents.ask(question) } as const;
      return c.json({ ok: false, message: '调用外部工具要先由用户同意。', ...asking } satisfies McpCallReply);
    }
    try {
      const { result, tools } = await servers.call(config, tool, args, pageLeft);
      // Without a mark from the page, or with one that still fits, this is false, and spreading
      // false adds nothing to the reply.
      const news = known !== undefined && known !== markOf(tools) && { tools };
      const text = resultText(result, secretsOf(config));
      // An error that the tool itself reports is a normal reply with ok false; only a thrown one
      // becomes the 502 below.
      return c.json({ ok: !result.isError, text, ...news } satisfies McpCallReply);
    } catch (error) {
      throw new Refused(502, 'CALL_FAILED', `「${server}」${(error as Error).message}`);
    }
  });

  routes.post(ROUTES.mcpTest, async (c) => {
    const asked = await readJson(c, Test, MAX_BODY_BYTES);
    activeAccessFor(asked.access, values);
    // enabled is set after the spread, so a server that is switched off can be tested too.
    const [config] = mcpServersOf([{ ...asked.server, enabled: true }]);
    // Covers both an empty list and an entry that came back disabled although it was passed in as
    // enabled.
    if (!config?.enabled) throw new Refused(400, 'NO_TARGET', '需要 url（远程）或 command（本地）');
    const { state, error, tools, serverName } = await servers.test(config, c.req.raw.signal);
    if (state !== 'ready') return c.json({ ok: false, message: error } satisfies McpTestReply);
    const names = tools.map(({ name }) => name);
    return c.json({ ok: true, serverInfo: { name: serverName }, tools: names } satisfies McpTestReply);
  });

  routes.post(ROUTES.mcpStop, async (c) => {
    servers.stop((await readJson(c, Stop, MAX_BODY_BYTES)).server);
    return c.json({ ok: true });
  });

  // Nothing in the routes calls close, so whoever mounts them has to.
  return { routes, close: () => servers.close() };
}
