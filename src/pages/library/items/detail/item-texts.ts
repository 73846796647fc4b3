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
    'Агенты команды работают из своих папок: им доступны только серверы, установленные везде.',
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
        'Плагин поставит сам Claude Code командой plugin install.',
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

/** By whom what was looked at can become something else. */
function whoUpdates(item: CatalogItem): string {
  if (item.availability === 'source-only') return ''
  if (item.runtime === 'remote') return 'Сервер работает на стороне сервиса: тот обновляет его сам, когда захочет.'
  if (item.install.via === 'plugin')
    return 'Плагин обновляет сам Claude Code, когда в каталоге плагинов выходит новая версия.'
  const pin = pinLabel(item)
  if (!pin) return 'Версия не закреплена: со временем может запуститься другая.'
  return `Версия закреплена (${pin}) и сама не обновится. Когда в каталоге появится новая, удалите эту и установите снова.`
}

/** How far the item can be trusted. */
export function trustLines(item: CatalogItem): string[] {
  const { kind, safety } = item
  const tools = safety?.toolCount
  return [
    publisher(item),
    kind === 'mcp'
      ? 'MCP-сервер получает право вызывать свои инструменты от вашего имени: он видит то, что вы ему открыли, и делает то, что умеет.'
      : '',
    whoUpdates(item),
    plainText(safety?.notes ?? ''),
    typeof tools === 'number' ? `Инструментов у сервера: ${tools}.` : '',
  ].filter(Boolean)
}
