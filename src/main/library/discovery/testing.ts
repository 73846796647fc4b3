import { testItem } from '#main/library/items/testing'
import type { CatalogInput, CatalogItem, McpServerRecord } from '#shared/library/items'

export const catalogServer = (fields: Partial<CatalogItem>, mcpJson: McpServerRecord = { command: 'server' }) =>
  testItem({ id: 'mcp:demo', slug: 'demo', install: { via: 'mcp-add-json', name: 'demo', mcpJson }, ...fields })

export const catalogSkill = (fields: Partial<CatalogItem>, sha = 'a'.repeat(40)) =>
  testItem({
    id: 'skill:demo',
    slug: 'demo',
    install: { via: 'skill-copy', source: { type: 'github', url: 'https://example.test/demo', path: 'demo', sha } },
    ...fields,
  })

export const catalogInput = (env: string, type = 'secret', required = false): CatalogInput => ({
  key: env.toLowerCase(),
  env,
  type,
  required,
})
