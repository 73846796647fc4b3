import { useState } from 'react'
import { Button, Notice, TextArea, useRunner } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { CatalogItem } from '#shared/library/items'
import { itemName } from '../catalog/item.ts'

const LIBRARY_TAG = 'Библиотека'
const MAX_TAGS = 3

async function keepPrompt(item: CatalogItem, body: string): Promise<void> {
  const saved = (await yelto.promptsList()) ?? []
  if (saved.some((prompt) => prompt.body === body)) return
  await yelto.promptsSave({ title: itemName(item), body, tags: [LIBRARY_TAG, ...item.tags.slice(0, MAX_TAGS)] })
}

/** Nothing is installed when the user declines. */
async function installPackage(extensionPackage: NonNullable<CatalogItem['extensionPackage']>): Promise<string> {
  const answer = await yelto.extensionsControl('install-url', { ...extensionPackage })
  return answer?.extensions?.length
    ? 'Пакет установлен выключенным. Включите его в настройках расширений и выберите разрешения.'
    : ''
}

interface Told {
  kind: 'done' | 'fail'
  text: string
}

/** What the item brings beside an install: an extension package, a prompt. */
export function ItemExtras({ item }: { item: CatalogItem }) {
  const { extensionPackage, promptText } = item
  const { busy, run } = useRunner()
  const [told, setTold] = useState<Told>()

  const done = (text: string) => setTold(text ? { kind: 'done', text } : undefined)
  const failed = (text: string) => setTold({ kind: 'fail', text })
  const act = (action: () => Promise<string>) =>
    run(() => action().then(done, (error) => failed(messageOf(error) || 'Не удалось сохранить промпт')))

  if (!extensionPackage && !promptText) return null
  return (
    <div className="lib-stack">
      {told && <Notice kind={told.kind}>{told.text}</Notice>}
      {extensionPackage && (
        <div className="lib-actions">
          <Button kind="primary" disabled={busy} onClick={() => act(() => installPackage(extensionPackage))}>
            {busy ? 'Устанавливаем…' : 'Установить расширение'}
          </Button>
        </div>
      )}
      {promptText && (
        <section>
          <h3 className="lib-label">Промпт</h3>
          <TextArea label="Текст промпта" readOnly value={promptText} onChange={() => {}} />
          <div className="lib-actions">
            <Button
              icon="copy"
              onClick={() =>
                yelto.clipboardWrite(promptText).then(
                  () => done('Промпт скопирован'),
                  () => failed('Не удалось скопировать. Выделите текст вручную.'),
                )
              }
            >
              Скопировать
            </Button>
            <Button
              disabled={busy}
              onClick={() =>
                act(async () => {
                  await keepPrompt(item, promptText)
                  return 'Добавлено в личные промпты. Оттуда можно вставить текст в панель без отправки.'
                })
              }
            >
              {busy ? 'Сохраняем…' : 'В личные промпты'}
            </Button>
          </div>
        </section>
      )}
    </div>
  )
}
