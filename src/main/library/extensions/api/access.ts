import type { ExtensionPermission } from '#shared/library/items'
import type { ExtensionRecord } from '../packages/index.ts'

export const REVOKED = 'Доступ расширения отозван'

export function requireGrant({ grants }: Pick<ExtensionRecord, 'grants'>, permission: ExtensionPermission): void {
  if (!grants.includes(permission)) throw new Error(`Не предоставлено разрешение: ${permission}`)
}
