import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { codexHome } from './data-roots.ts'

/** As the user has set Codex up: nothing where he has no such file, or a damaged one, of which Codex itself tells him. */
export function codexConfig(home = codexHome()): Record<string, unknown> {
  try {
    return parse(readFileSync(join(home, 'config.toml'), 'utf8'))
  } catch {
    return {}
  }
}
