import { objectOrEmpty, onlyObjects } from '#shared/base'
import type { ChatEngineConfig } from '../../engine.ts'
import type { Fields } from '../fields.ts'
import type { Connection } from './connection.ts'

/** Codex loads the skills of a project also without trust in it. */
export async function withoutProjectSkills({ request }: Connection, config: ChatEngineConfig): Promise<Fields> {
  const { cwd, trusted, toolFree, providerConfig } = config
  if (trusted || toolFree) return {} // without tools it is told of none
  // Older versions have no such list.
  const { data } = await request('skills/list', { cwds: [cwd] }).catch((): Fields => ({}))
  const found = onlyObjects(data).flatMap(({ skills }) => onlyObjects(skills))
  const off = found.filter(({ scope }) => scope === 'repo').map(({ path }) => ({ path, enabled: false }))
  const skills = objectOrEmpty(providerConfig?.skills)
  return off.length > 0 ? { skills: { ...skills, config: [...onlyObjects(skills.config), ...off] } } : {}
}
