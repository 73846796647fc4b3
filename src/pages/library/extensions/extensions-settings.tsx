import { Button, EmptyState, Group, Hint, Notice, Progress } from '#pages/kit/ui'
import { ExtensionCard } from './extension-card.tsx'
import { LostSelections } from './selection-form.tsx'
import { useExtensionList } from './use-extension-list.ts'
import './extensions.css'

export function ExtensionsSettings() {
  const { list, busy, error, act, refresh } = useExtensionList()
  return (
    <Group>
      <Hint>Подключайте нужные сервисы. Без установленных расширений приложение работает как обычно.</Hint>
      <div className="extension-actions">
        <Button icon="plus" disabled={busy} onClick={() => act('install')}>
          Установить из файла
        </Button>
        <Button icon="folder" disabled={busy} onClick={() => act('develop')}>
          Подключить папку разработки
        </Button>
        <Button kind="quiet" disabled={busy} onClick={refresh}>
          Обновить список
        </Button>
      </div>
      {error && <Notice kind="fail">{error}</Notice>}
      {!list && !error && <Progress>Загрузка расширений…</Progress>}
      {list && <LostSelections list={list} busy={busy} act={act} />}
      {list?.extensions.length === 0 && (
        <EmptyState icon="plugin" title="Расширений пока нет">
          Установите пакет .yelto-plugin или подключите папку собранного плагина. Каждое расширение включается отдельно.
        </EmptyState>
      )}
      {list?.extensions.map((extension) => {
        const { id, version } = extension.manifest
        // Another version may ask for other permissions and services, so its form starts anew.
        return <ExtensionCard key={`${id}@${version}`} extension={extension} list={list} busy={busy} act={act} />
      })}
    </Group>
  )
}
