import { useCallback, useRef } from 'react'
import { Badge, Button, Group, Hint, Notice, Row, useLoad } from '#pages/kit/ui'
import { setUiMode } from '#pages/model/modes'
import type { SettingsPageProps } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'
import '../library.css'

interface NamesProps {
  title: string
  names: readonly string[] | undefined
  loading: boolean
  /** Nobody could be asked. */
  unknown?: boolean
}

const Names = ({ title, names, loading, unknown }: NamesProps) => (
  <Group title={title}>
    {names && names.length > 0 ? (
      <div className="lib-chips">
        {names.map((name) => (
          <Badge key={name}>{name}</Badge>
        ))}
      </div>
    ) : (
      <Hint>
        {(loading && '…') ||
          (!names && 'Неизвестно.') ||
          (unknown && 'Неизвестно: claude не ответил.') ||
          'Пока ничего не установлено.'}
      </Hint>
    )}
  </Group>
)

/** What the agent programs have installed for the user, whatever the project. */
export function PluginsPage({ onClose, onSection }: SettingsPageProps) {
  /** The first answer may come from the service's short memory. */
  const force = useRef(false)
  const { value, error, loading, reload } = useLoad(
    useCallback(async () => yelto.libraryInstalled(undefined, force.current), []),
  )

  function openLibrary() {
    onClose()
    setUiMode('code')
    useStore.getState().openLibrary()
  }

  return (
    <>
      <Group>
        <p>
          Готовые MCP-серверы, плагины и скиллы для агентов живут в «Библиотеке»: там их ставят и снимают. Здесь — что
          установлено сейчас.
        </p>
        <Hint>Подключённое только к одному проекту отмечено в библиотеке: на его карточке зелёная точка.</Hint>
        <Row>
          <Button kind="primary" onClick={openLibrary}>
            Открыть библиотеку
          </Button>
          <Button
            disabled={loading}
            onClick={() => {
              force.current = true
              void reload()
            }}
          >
            {loading ? 'Проверяю…' : 'Проверить снова'}
          </Button>
        </Row>
        {error && <Notice kind="fail">Не удалось узнать, что установлено: {error}</Notice>}
        {value?.degraded && (
          <Notice kind="fail" action={{ label: 'Открыть «Агенты»', run: () => onSection('agents') }}>
            Не удалось опросить claude — список может быть неполным. Проверьте, что команда claude из раздела «Агенты»
            работает.
          </Notice>
        )}
      </Group>
      <Names title="MCP-серверы" names={value?.mcpNames} loading={loading} />
      <Names title="Плагины" names={value?.pluginIds} loading={loading} unknown={value?.degraded} />
      <Names title="Скиллы" names={value?.skillSlugs} loading={loading} />
      <Group title="Встроенное">
        <p>Браузер YeltoCode тоже подключается к агентам как MCP-сервер «yelto-browser».</p>
        <Button onClick={() => onSection('browser')}>Настроить в разделе «Браузер»</Button>
      </Group>
    </>
  )
}
