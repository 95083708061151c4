/*
 * Checks acceptable from both sides: valid schemas must come through unchanged, and broken ones
 * must lose only the broken keyword. The later tests cover what is removed for size, first unused
 * definitions, then deep levels, and at last all properties.
 */
import { expect, test } from 'vitest';
import { acceptable } from './schema.ts';

/**
 * The innermost level is an empty schema: nested(1) is an object whose property a is {}.
 */
const nested = (depth: number): object => (depth > 0 ? { type: 'object', properties: { a: nested(depth - 1) } } : {});

// The property called type holds a schema, not a type name: names under properties must not be
// taken for keywords. A default may be of any form, as no rule covers that keyword.
test('what is valid reaches the provider as it is', () => {
  const schema = {
    $schema: 'https://json-schema.org/draft/2020-12/schema',
    type: 'object',
    properties: {
      city: { type: 'string', description: 'Where', enum: ['a', 'b'], default: 'a', examples: ['b'] },
      day: { type: 'string', format: 'date', pattern: '^\\d+', default: ['x'] },
      days: { type: ['integer', 'null'], minimum: 1, exclusiveMaximum: 9 },
      places: { type: 'array', items: { $ref: '#/$defs/place' }, minItems: 1 },
      again: { $ref: '#/properties/city' },
      type: { anyOf: [{ type: 'string' }, { type: 'object', additionalProperties: { type: 'number' } }] },
    },
    required: ['city'],
    additionalProperties: false,
    $defs: { place: { type: 'object', properties: { inner: { $ref: '#/$defs/place' } } } },
  };
  expect(acceptable(schema)).toEqual(schema);
});

test.for<[string, unknown, unknown]>([
  ['a draft-4 limit', { type: 'number', minimum: 0, exclusiveMinimum: true }, { type: 'number', minimum: 0 }],
  ['a draft-3 "required"', { type: 'string', required: true }, { type: 'string' }],
  ['no type that exists', { type: 'any', description: 'x' }, { description: 'x' }],
  ['a list without items', { type: 'array' }, { type: 'array', items: {} }],
  [
    'items by place',
    { type: 'array', items: [{ type: 'string' }] },
    { type: 'array', items: { anyOf: [{ type: 'string' }] } },
  ],
  ['nothing to choose from', { type: 'string', enum: [], anyOf: [] }, { type: 'string' }],
  ['a reference to nowhere', { $ref: '#/$defs/gone', title: 'x' }, { title: 'x' }],
  ['a reference to elsewhere', { $ref: 'https://example.com/schema.json' }, {}],
  ['a pattern that some can not read', { type: 'string', pattern: '(?!a)[' }, { type: 'string' }],
  ['no schema at all', 7, {}],
])('%s does no harm', ([, given, kept]) => {
  // The schema is tried inside a property because at the top anyOf and enum are dropped even when
  // valid. The missing top type is filled in as object.
  expect(acceptable({ properties: { a: given } })).toEqual({ type: 'object', properties: { a: kept } });
});

test('definitions that a tool doesn’t use are left out, whatever they are called', () => {
  // This definition refers to itself through nothing but names, and "point" has quotation marks in
  // its own. The name constructor is one that every plain object inherits, so lookups must ask for
  // own properties.
  const place = { type: 'object', properties: { inner: { $ref: '#/$defs/"point"' } } };
  const properties = { a: { $ref: '#/$defs/place' }, b: { $ref: '#/$defs/constructor' } };
  const $defs = { place, '"point"': { type: 'string' }, constructor: { type: 'string' } };
  // The entry other equals place but no reference names it, so it goes.
  expect(acceptable({ properties, $defs: { ...$defs, other: place } })).toEqual({ type: 'object', properties, $defs });
});

test('a schema that is too long keeps what stands at its top', () => {
  // The 9000 characters exceed the limit of 6000 at depths 16, 8, 6, 5 and 4. At depth 3 the
  // levels properties, page and long use up the count, so text becomes {} while title keeps its
  // description.
  const long = { type: 'object', properties: { text: { description: 'x'.repeat(9000) } } };
  const title = { type: 'string', description: 'Its title' };
  expect(acceptable({ properties: { title, page: { type: 'object', properties: { long } } } })).toEqual({
    type: 'object',
    properties: { title, page: { type: 'object', properties: { long: { type: 'object', properties: { text: {} } } } } },
  });
});

test('a schema that is endless or far too long is left out', () => {
  // Depth 16 cuts this to sixteen levels of 37 characters each, about 600 in all, so the first try
  // already fits.
  expect(JSON.stringify(acceptable(nested(5000))).length).toBeLessThan(1000);
  // Fewer levels can't help here: even at depth 1 each name stays with {}, at least 10 characters,
  // so 5000 of them exceed the limit and the empty object is returned.
  const properties = Object.fromEntries(Array.from({ length: 5000 }, (_, at) => [`name${at}`, { type: 'string' }]));
  expect(acceptable({ properties })).toEqual({ type: 'object', properties: {} });
});
