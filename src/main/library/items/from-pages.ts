// What pages send, as the library takes it.

import { idOrNothing, objectOrEmpty, oneOf, text, textOnly, textOrEmpty } from '#shared/base'
import type { AttachmentRoot, CatalogSkillSwitch, InstallRequest, InstallScope } from '#shared/library/items'
import { programsWith } from '#shared/programs/harness'

type Fields = Record<string, unknown>

/** Whatever names no project level is for all projects. */
const scopeOf = (value: unknown): InstallScope => (value === 'project' ? 'project' : 'user')

export const installRequest = ({ itemId, scope, workspaceId, cwd, inputs }: Fields): InstallRequest => ({
  itemId: text(itemId),
  scope: scopeOf(scope),
  workspaceId: idOrNothing(workspaceId),
  cwd: idOrNothing(cwd),
  inputs: Object.fromEntries(
    Object.entries(objectOrEmpty(inputs)).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  ),
})

export type SkillSwitch = Pick<CatalogSkillSwitch, 'itemId' | 'scope' | 'cwd' | 'enabled'> & {
  agent?: CatalogSkillSwitch['agent']
}

export const skillSwitch = ({ itemId, scope, cwd, agent, enabled }: Fields): SkillSwitch => ({
  itemId: text(itemId),
  scope: scopeOf(scope),
  cwd: textOnly(cwd)?.trim() || undefined,
  agent: oneOf(programsWith('skillsReach'), undefined)(agent),
  enabled: enabled === true,
})

export const attachmentRoots = (value: unknown): AttachmentRoot[] =>
  Array.isArray(value)
    ? value
        .map(objectOrEmpty)
        .map(({ id, name, root }) => ({ id: textOrEmpty(id), name: textOrEmpty(name), root: textOrEmpty(root) }))
    : []
