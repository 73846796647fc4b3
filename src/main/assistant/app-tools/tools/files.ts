import { number, schema, string, type Tool } from '../tool.ts'

/** The files of projects, which an agent may read and not change. */
export const fileTools: readonly Tool[] = [
  {
    name: 'files_read',
    description:
      'Прочитать текстовый файл (до 64 КБ, дальше обрежется) в папке воркспейса или в доме агента. Менять файлы нельзя: для правок дай задачу агенту в панели или чате.',
    inputSchema: schema({ path: string('абсолютный путь к файлу') }, 'path'),
    run: ({ required }, { files }) => files.read(required('path')),
  },
  {
    name: 'files_search',
    description:
      'Найти строки по подстроке, без учёта регистра, в файлах папки: git grep в репозитории, иначе обход файлов. root — папка воркспейса из app_snapshot; пусто — все доступные папки.',
    inputSchema: schema(
      {
        query: string('что искать'),
        root: string('папка; пусто — все'),
        limit: number('сколько совпадений, по умолчанию 50'),
      },
      'query',
    ),
    run: ({ required, text, number }, { files }) =>
      files.search(required('query'), text('root'), Math.min(500, Math.max(1, Math.round(number('limit')) || 50))),
  },
  {
    name: 'git_changes',
    description:
      'Незакоммиченные изменения папки: ветка, файлы со статусами и числом строк — то же, что панель «Изменения».',
    inputSchema: schema({ root: string('папка воркспейса') }, 'root'),
    run: ({ required }, { files }) => files.changes(required('root')),
  },
]
