/** Writes the schemas of tools so that strict services take them. Those of plug-ins and MCP servers are often loose. */
import { isRecord } from '../../base/json.ts';
import type { FunctionTool } from '../types.ts';

type Schema = Record<string, any>;

/** The tool with a schema in which nothing is left to be guessed. */
export function withFullSchema({ type, function: { parameters, ...described } }: FunctionTool): FunctionTool {
  const isEmpty = Object.keys((parameters as Schema | undefined)?.properties ?? {}).length === 0;
  // Google refuses an object without members, and takes a function without parameters.
  return { type, function: isEmpty ? described : { ...described, parameters: full(parameters as Schema, 'object') } };
}

/** Whether something in the schema is left to be guessed. */
export const isLoose = (tool: FunctionTool): boolean => JSON.stringify(withFullSchema(tool)) !== JSON.stringify(tool);

/** Gives every part of a schema its type, and every list that of its items. */
function full(schema: unknown, otherwise = 'string'): Schema {
  const given: Schema = isRecord(schema) ? schema : {};
  const { properties, items } = given;
  const says = ['type', 'anyOf', 'oneOf', 'allOf', '$ref'].some((member) => member in given);
  const type = says ? given.type : isRecord(properties) ? 'object' : items ? 'array' : otherwise;
  return {
    ...given,
    ...(type && { type }),
    ...(isRecord(properties) && {
      properties: Object.fromEntries(Object.entries(properties).map(([name, part]) => [name, full(part)])),
    }),
    ...([type].flat().includes('array') && { items: full(items) }),
  };
}

/** The members that all services know. */
const PLAIN = [
  'type',
  'description',
  'title',
  'enum',
  'default',
  'properties',
  'required',
  'items',
  'additionalProperties',
];

const isPlain = (schema: unknown): boolean =>
  !isRecord(schema) ||
  (Object.keys(schema).every((member) => PLAIN.includes(member)) &&
    typeof (schema.type ?? '') === 'string' &&
    isPlain(schema.items) &&
    Object.values(schema.properties ?? {}).every(isPlain));

/** How services complain of a schema, in lower case. */
export const SCHEMA_REFUSED =
  /schema|function_declarations|\btools?\W{1,2}\d+\W|function\.parameters|parameters\.properties/;

/**
 * The names of the tools that such a complaint is about: those that it names, by name or number, or else those with
 * unusual schemas.
 */
export function refusedTools(words: string, tools: readonly FunctionTool[]): string[] {
  const names = tools.map((tool) => tool.function.name);
  const numbers = [...words.matchAll(/\b(?:tools?|function_declarations)\W{1,2}(\d+)\W/g)].map(([, at]) => Number(at));
  const isNamed = (name: string) => new RegExp(`\\W${name.toLowerCase().replace(/\W/g, '\\$&')}\\W`).test(` ${words} `);
  const named = names.filter((name, at) => numbers.includes(at) || isNamed(name));
  if (named.length > 0) return named;
  return tools.filter((tool) => !isPlain(tool.function.parameters)).map((tool) => tool.function.name);
}
