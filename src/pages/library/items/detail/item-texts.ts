import type { CatalogItem } from '#shared/library/items'
import { plainText } from '#shared/programs/markdown'
import { needsSecret, pinLabel } from '../catalog/item.ts'

const LOCAL_NEEDS: Readonly<Record<string, string>> = {
  docker: 'Для запуска нужен установленный Docker.',
  npx: 'Запуск через npx — нужен установленный Node.js.',
  uvx: 'Запуск через uvx — нужен установленный uv (Python).',
}

function serverInstalls(item: CatalogItem): string[] {
  const { runtime = '' } = item
  return [
    runtime === 'remote'
      ? 'Подключение к удалённому серверу сервиса: на компьютер ничего не устанавливается.'
      : 'Сервер будет запускаться локально на вашем компьютере рядом с агентом.',
    'Запись появится в конфиге Claude Code выбранного уровня — проекта или всех проектов.',
    needsSecret(item)
      ? 'Ключ доступа уйдёт в переменную окружения. В команде, в каталоге и в наших файлах в открытом виде его не будет.'
      : '',
    LOCAL_NEEDS[runtime] ?? '',
  ].filter(Boolean)
}

/** What an install puts where. */
export function whatInstalls(item: CatalogItem): string[] {
  switch (item.install.via) {
    case 'skill-copy':
      return [
        'Одинаковые копии лягут в .claude/skills для Claude и .agents/skills для Codex.',
        'Для каждого агента скилл можно скрыть отдельно, не удаляя его файлы.',
        'Скилл — это инструкция для агента: он не получает новых прав и не ходит в сеть сам по себе.',
      ]
    case 'plugin':
      return [
        'Плагин поставит сам Claude Code командой plugin install из каталога с закреплённой ревизией.',
        'Мы не правим конфиги руками: всё делает штатная команда, её результат виден в claude plugin list.',
      ]
    default:
      return serverInstalls(item)
  }
}

function publisher({ vendor }: CatalogItem): string {
  const known = `Издатель: ${vendor?.name || 'неизвестный автор'}.`
  if (vendor?.firstParty) return `${known} Публикует сам сервис — это первоисточник.`
  if (vendor?.verified) return `${known} Проверенный автор, но не сам сервис.`
  return `${known} Это сообщество, а не сам сервис — стоит прочитать код перед подключением.`
}

/** How far the item can be trusted. */
export function trustLines(item: CatalogItem): string[] {
  const { kind, safety } = item
  const pin = pinLabel(item)
  const tools = safety?.toolCount
  return [
    publisher(item),
    kind === 'mcp'
      ? 'MCP-сервер получает право вызывать свои инструменты от вашего имени: он видит то, что вы ему открыли, и делает то, что умеет.'
      : '',
    pin
      ? `Версия закреплена (${pin}): обновление придёт только вместе с обновлением каталога.`
      : 'Версия закрепляется каталогом: обновление придёт только вместе с обновлением каталога.',
    plainText(safety?.notes ?? ''),
    typeof tools === 'number' ? `Инструментов у сервера: ${tools}.` : '',
  ].filter(Boolean)
}
