import { Hint, Toggle } from '#pages/kit/ui'
import type { ExtensionManifest, ExtensionPermission } from '#shared/library/items'

const LABELS: Record<ExtensionPermission, string> = {
  storage: 'Собственное хранилище',
  credentials: 'Подключения к сервису',
  http: 'Запросы к сервису',
  background: 'Фоновая работа',
  'workspace.read': 'Чтение выбранных файлов',
  'workspace.write': 'Запись выбранных файлов',
  'workspace.metadata': 'Список разрешённых рабочих пространств',
  'workspace.events': 'События разрешённых рабочих пространств',
  'ui.surfaces': 'Вкладки и панели рабочего пространства',
  aiProviders: 'AI-подключения',
  networkProviders: 'VPN-подключения',
  agentTools: 'Инструменты для агентов',
  'ui.notify': 'Всплывающие уведомления',
}

/** What a new extension is offered; the rest the user gives knowingly. */
export const suggestedGrants = ({ permissions }: ExtensionManifest): ExtensionPermission[] =>
  permissions.filter((each) => each !== 'background' && each !== 'agentTools' && !each.startsWith('workspace.'))

interface PermissionsProps {
  manifest: ExtensionManifest
  grants: readonly ExtensionPermission[]
  disabled: boolean
  onChange(grants: ExtensionPermission[]): void
}

export const Permissions = ({
  manifest: { permissions, network = [] },
  grants,
  disabled,
  onChange,
}: PermissionsProps) => (
  <details className="extension-part">
    <summary>Разрешения и адреса сервисов</summary>
    {permissions.map((permission) => (
      <Toggle
        key={permission}
        label={LABELS[permission]}
        checked={grants.includes(permission)}
        disabled={disabled}
        onChange={(on) => onChange(permissions.filter((each) => (each === permission ? on : grants.includes(each))))}
      />
    ))}
    {network.map(({ origin, methods, local }) => (
      <Hint key={`${origin} ${methods}`}>
        {origin} · {methods.join(', ')}
        {local && ' · доступ к локальной сети'}
      </Hint>
    ))}
    <Hint>
      Чтобы изменить разрешения, выключите расширение. Доступ к инструментам агентов и папкам настраивается ниже.
    </Hint>
  </details>
)
