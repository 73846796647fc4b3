import { EXTENSION_PERMISSIONS } from '#shared/library/items'

const text = (maxLength: number, minLength = 0) => ({ type: 'string', minLength, maxLength })
const listOf = (items: object, maxItems: number) => ({ type: 'array', items, maxItems })
const someOf = (choices: readonly string[], minItems = 0) => ({
  type: 'array',
  items: { enum: choices },
  minItems,
  uniqueItems: true,
})

/** Admits no other fields. */
const record = (properties: Record<string, object>, optional: readonly string[] = []) => ({
  type: 'object',
  properties,
  required: Object.keys(properties).filter((name) => !optional.includes(name)),
  additionalProperties: false,
})

const LOCAL_ID = { type: 'string', pattern: '^[a-z][a-z0-9_]{0,39}$' }
const OBJECT = { type: 'object' }

const page = record({ id: LOCAL_ID, title: text(80), entry: text(240), surface: { enum: ['page', 'tab', 'panel'] } }, [
  'surface',
])
const tool = record(
  {
    id: LOCAL_ID,
    title: text(80),
    description: text(2000),
    inputSchema: OBJECT,
    outputSchema: OBJECT,
    effect: { enum: ['read', 'write', 'purchase', 'publish', 'message', 'delete'] },
  },
  ['outputSchema'],
)
const rule = record(
  {
    origin: text(500),
    methods: someOf(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'], 1),
    local: { type: 'boolean' },
  },
  ['local'],
)

/** The form of `yelto-plugin.json`. What one field means for another stands in `manifest.ts`. */
export const MANIFEST_SCHEMA = record(
  {
    manifestVersion: { const: 1 },
    id: { type: 'string', pattern: '^[a-z][a-z0-9-]{0,39}\\.[a-z][a-z0-9-]{0,59}$' },
    name: text(80, 1),
    version: text(80),
    publisher: text(80, 1),
    description: text(2000),
    engines: record({ yelto: text(100) }),
    platforms: someOf(['win32', 'darwin', 'linux'], 1),
    main: text(240),
    pages: listOf(page, 20),
    commands: listOf(record({ id: LOCAL_ID, title: text(80) }), 50),
    tools: listOf(tool, 50),
    permissions: someOf(EXTENSION_PERMISSIONS),
    network: listOf(rule, 30),
    activation: listOf({ const: 'background' }, 1),
    settings: OBJECT,
    homepage: text(1000),
    repository: text(1000),
  },
  ['platforms', 'commands', 'tools', 'network', 'activation', 'settings', 'homepage', 'repository'],
)
