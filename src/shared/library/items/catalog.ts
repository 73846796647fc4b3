/** A text by language; pages show the Russian one first. */
export interface LocalText {
  ru?: string
  en?: string
}

export interface CatalogInput {
  key: string
  /** The environment variable of a local server, or the header of a remote one. */
  env: string
  /** A `secret` never enters a written configuration. */
  type: 'secret' | (string & {})
  required?: boolean
  labelRu?: string
  placeholder?: string
}

/** One MCP server as the agent programs' JSON configuration holds it. */
export interface McpServerRecord {
  type?: string
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  headers?: Record<string, string>
}

export type CatalogInstall =
  | { via: 'mcp-add-json'; name?: string; mcpJson: McpServerRecord }
  | { via: 'plugin'; pluginId?: string; marketplace?: string; codexPaths?: string[] }
  | {
      via: 'skill-copy'
      source: { type: string; url: string; path: string; sha: string }
      target?: string
      codexPaths?: string[]
    }

/** One MCP server, plugin, skill, prompt, extension or community entry of the catalog. */
export interface CatalogItem {
  id: string
  kind: 'mcp' | 'skill'
  slug: string
  title: LocalText
  install: CatalogInstall
  summary?: LocalText
  description_md?: LocalText
  /** A picture as a `data:` address. */
  icon: string | null
  category?: string
  tags: string[]
  vendor?: { name?: string; verified?: boolean; firstParty?: boolean }
  license?: string | null
  homepage?: string | null
  repo?: string | null
  popularity: { installs?: number; stars?: number }
  updatedAt?: string | null
  runtime?: string
  inputs: CatalogInput[]
  pins: { version?: string; gitSha?: string; package?: string; sha256?: string }
  safety?: { toolCount?: number | null; toolsHash?: string; notes?: string }
  libraryType?: 'mcp' | 'skill' | 'plugin' | 'prompt' | 'extension'
  availability?: string
  compatibility?: string[]
  provenance?: { url?: string; fetchedAt?: string }
  promptText?: string
  extensionPackage?: { url: string; sha256: string }
}

export interface CatalogHead {
  /** Compared only for equality. */
  version: string
  generatedAt: string
  schema: string
  categories: string[]
}

export interface LibraryCatalog extends CatalogHead {
  items: CatalogItem[]
}

export type CatalogSource = 'network' | 'disk' | 'bundled'

export interface CatalogResult {
  catalog: LibraryCatalog
  source: CatalogSource
  /** When the catalog was fetched or last confirmed, in milliseconds; 0 when unknown. */
  fetchedAt: number
  /** Why the last refresh failed. */
  error?: string
}

/**
 * What pages get of the catalog at first. The items may be tens of megabytes, which would hold up the terminals' output,
 * so a page asks for one part after the other.
 */
export interface CatalogReply extends Omit<CatalogResult, 'catalog'> {
  catalog: CatalogHead
  /** Names the copy that the parts belong to. */
  copy: number
  /** How many parts follow; 0 for the built-in catalog, which pages have too. */
  parts: number
}

export interface CatalogStamp {
  version: string
  source: CatalogSource
}
