import { useCallback, useMemo, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Badge, Button, Overlay, Segmented, tip, useLoad, useMoment, useRunner } from '#pages/kit/ui'
import { resolveBackground, useBackgroundStyle } from '#pages/model/backgrounds'
import { useSettingsStore } from '#pages/model/settings'
import type { CatalogItem } from '#shared/library/items'
import { sourceNote } from '../catalog/load.ts'
import { countTypes } from '../catalog/search.ts'
import { useCatalog } from '../catalog/use-catalog.ts'
import { useInstalled } from '../catalog/use-installed.ts'
import { LibraryDetail } from '../detail/library-detail.tsx'
import { Discovery } from '../discovery/index.ts'
import { ImportDialog } from '../import/import-dialog.tsx'
import { McpRestartModal } from '../panes/mcp-restart.tsx'
import { MySkills } from '../skills/my-skills.tsx'
import { CatalogBrowser } from './catalog-browser.tsx'
import { useChange } from './use-change.ts'
import { type LibraryTab, useFilter } from './use-filter.ts'
import '../library.css'

const TOAST_MS = 8000

const TABS: readonly { value: LibraryTab; label: string }[] = [
  { value: 'all', label: 'Все' },
  { value: 'skill', label: 'Скиллы' },
  { value: 'mcp', label: 'MCP-серверы' },
  { value: 'plugin', label: 'Плагины' },
  { value: 'prompt', label: 'Промпты' },
  { value: 'extension', label: 'Расширения' },
  { value: 'mine', label: 'Мои скиллы' },
]

const askDevelopersPage = () => yelto.libraryPublishing()

/** Without an address of its own in this build, there is nothing to open. */
function PublishButton() {
  const { value: address } = useLoad(askDevelopersPage)
  return (
    address && (
      <Button kind="quiet" onClick={() => void yelto.openExternal(address)}>
        SDK и публикация расширения ↗
      </Button>
    )
  )
}

/** Servers, plugins and skills for the agent programs. */
export function LibraryView() {
  const settings = useSettingsStore((store) => store.settings)
  const { backgroundDim, backgroundBlur } = settings
  const background = useBackgroundStyle(resolveBackground(undefined, settings), backgroundDim, backgroundBlur)
  const { result, loading, refresh } = useCatalog()
  const { installed, isInstalled, root, refresh: refreshInstalled } = useInstalled()
  const refreshing = useRunner()
  const [toast, showToast] = useMoment<string>(TOAST_MS)
  const { filter, change, showMore } = useFilter()
  const { restart, onChanged, offerRestart, closeRestart } = useChange(refreshInstalled, showToast)
  const [openId, setOpenId] = useState<string>()
  const [dialog, setDialog] = useState<'discovery' | 'import'>()

  const { items, categories } = result.catalog
  const counts = useMemo(() => countTypes(items), [items])
  const open = useMemo(() => items.find(({ id }) => id === openId), [items, openId])
  const openItem = useCallback(({ id }: CatalogItem) => setOpenId(id), [])
  const { tab } = filter

  function closeDialog(added: readonly string[] = []) {
    setDialog(undefined)
    void refreshInstalled()
    void offerRestart(added)
  }

  return (
    <main className="library backdrop" style={background} data-key-region>
      <div className="lib-scroll">
        <div className="lib-body">
          <header className="lib-intro">
            <div>
              <h1>Инструменты для ваших задач</h1>
              <p>
                Готовые умения и подключения для агентов: скиллы учат их работать по-вашему, MCP-серверы дают доступ к
                сервисам — GitHub, базам, дизайну, платежам.
              </p>
            </div>
            <div className="lib-intro-actions">
              <PublishButton />
              <Button icon="search" disabled={!knows('discoverySearch')} onClick={() => setDialog('discovery')}>
                Подобрать возможность
              </Button>
              <Button
                icon="plus"
                disabled={!knows('libraryImportParse')}
                onClick={() => setDialog('import')}
                {...tip('Ссылка GitHub, npx skills add, claude/codex mcp add, JSON из Cursor или Claude Desktop')}
              >
                Вставить ссылку или конфиг
              </Button>
            </div>
          </header>
          <div className="lib-tabs">
            <Segmented
              label="Раздел библиотеки"
              value={tab}
              options={TABS.map((option) => ({
                ...option,
                aside: option.value !== 'mine' && <Badge>{counts.get(option.value) ?? 0}</Badge>,
              }))}
              onChange={(tab) => change({ tab, category: '' })}
            />
          </div>
          {tab === 'mine' ? (
            <MySkills onToast={showToast} />
          ) : (
            <CatalogBrowser
              items={items}
              categories={categories}
              loading={loading}
              installed={installed.ids}
              tab={tab}
              filter={filter}
              onChange={change}
              onMore={showMore}
              onOpen={openItem}
            />
          )}
          <footer className="lib-source">
            <span>{sourceNote(result)}</span>
            <Button
              kind="link"
              disabled={refreshing.busy}
              onClick={() =>
                refreshing.run(async () => {
                  await refresh()
                  await refreshInstalled()
                })
              }
            >
              {refreshing.busy ? 'Обновляем…' : 'Обновить каталог'}
            </Button>
          </footer>
        </div>
      </div>
      {open && (
        <LibraryDetail
          key={open.id}
          item={open}
          installed={isInstalled(open.id)}
          degraded={installed.degraded}
          onChanged={onChanged}
          onClose={() => setOpenId(undefined)}
        />
      )}
      {toast && (
        // Later than the panel in the page, so that it lies above it.
        <Overlay key={toast}>
          <div className="lib-toast" role="status" data-beside-panel={open !== undefined || undefined}>
            <button type="button" onClick={() => showToast(undefined)}>
              {toast}
            </button>
          </div>
        </Overlay>
      )}
      {restart && <McpRestartModal {...restart} onClose={closeRestart} />}
      {dialog === 'discovery' && <Discovery root={root} close={() => closeDialog()} />}
      {dialog === 'import' && (
        <ImportDialog
          close={closeDialog}
          // With the filters of an earlier search it might not be found.
          onSearch={(query) => change({ tab: 'all', agent: 'all', category: '', query })}
        />
      )}
    </main>
  )
}
