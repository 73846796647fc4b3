import { inShell } from './in-shell.ts'
import { gitToTrust } from './obstacles.ts'
import { settingsInForce } from './own-settings.ts'
import { GitError } from './process.ts'
import { placesOf } from './reflog.ts'
import { branchOf, goneUpstream, headOf } from './repository.ts'
import { gitLineOrEmpty, runGit, runGitWithHooks } from './runner.ts'

/** The command that links a branch with a server. `own`: where the user has git publish, if he has said so. */
async function firstPush(repo: string, name: string, own: string): Promise<string> {
  const branch = inShell(name)
  const remotes = (await gitLineOrEmpty(repo, ['remote'])).split('\n')
  // Git lists them by name, and the first may be a server that runs whatever it gets.
  const remote = [own, 'origin'].find((known) => remotes.includes(known)) || remotes[0]
  return remote ? `git push -u ${remote} ${branch}` : `git remote add origin АДРЕС, затем git push -u origin ${branch}`
}

const REWRITTEN =
  'Ветку после публикации переписали (rebase, amend или reset), поэтому сервер её не принял. Не делайте git pull: прежние ' +
  'коммиты вернутся рядом с новыми. Если на сервере в этой ветке работаете только вы, выполните в терминале: ' +
  'git push --force-with-lease'

const REJECTED = /! \[rejected\].*\((fetch first|non-fast-forward)\)/

/** The branch once stood at what the server has: those are no commits of a colleague that it lacks. */
async function isRewritten(repo: string, branch: string): Promise<boolean> {
  const published = await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', `${branch}@{upstream}`])
  return published !== '' && (await placesOf(repo, branch)).includes(published)
}

/**
 * Works where git has been told nothing about pulls, and beside loose edits. What a colleague has taken out of the server's
 * branch stays out, which a merge would bring back. But git makes merges anew, without what was decided in them.
 */
export const HOW_TO_PULL = 'git pull --rebase=merges --autostash'
/** For an agent with a conflict: the user may well pull with a rebase, which drops what stands in no other commit than a merge. */
export const APART_FROM_MERGE =
  'правки в других местах закоммить отдельно: из самого слияния они пропали бы при git pull --rebase'
const HOW_TO_MERGE = 'git pull --no-rebase --no-ff --no-edit --autostash'

/** What to do about commits that only the server has. `isFetched`: git knows them already. */
async function howToJoin(repo: string, branch: string, isFetched: boolean): Promise<string> {
  const upstream = `${branch}@{upstream}`
  const get = (command: string) =>
    `На сервере есть коммиты, которых у вас ещё нет. Получите их (${command}) и повторите публикацию.`
  const hasMerges = await gitLineOrEmpty(repo, ['rev-list', '--merges', '-n', '1', `${upstream}..${branch}`, '--'])
  if (!hasMerges) return get(HOW_TO_PULL)
  if (!isFetched) return `${get('git fetch')} Тогда станет ясно, как соединить их с вашими.`
  const begun = await gitLineOrEmpty(repo, ['merge-base', '--fork-point', upstream, branch])
  const isDropped = begun && (await gitLineOrEmpty(repo, ['rev-list', '-n', '1', begun, `^${upstream}`, '--']))
  return isDropped
    ? `${get(HOW_TO_PULL)} Ветку там переписали, и ваши слияния git сделает заново: проверьте, не пропало ли в них что-то.`
    : get(HOW_TO_MERGE)
}

/** Hooks and the server may take minutes for it, so it runs when others may write to the repository again. */
export type Push = () => Promise<unknown>

/** For sending the present commit to the branch's upstream and nothing else: no tags, no other branches, no force. */
export async function preparePush(repo: string): Promise<Push> {
  const toTrust = await gitToTrust(repo, ['push'])
  if (toTrust.length > 0)
    throw new Error(`Публикация требует доверия к папке проекта. Его ждут: ${toTrust.join(', ')}.`)
  const settings = await settingsInForce(repo)
  const branch = await branchOf(repo)
  if (!branch) throw new Error('В репозитории не выбрана ветка (detached HEAD).')
  const remote = settings.get(`branch.${branch}.remote`)
  // Who works in a fork follows the common repository, and has git publish in the fork.
  const own = settings.get(`branch.${branch}.pushremote`) || settings.get('remote.pushdefault') || ''
  const target = settings.get(`branch.${branch}.merge`) ?? ''
  const upstream = await gitLineOrEmpty(repo, ['rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{upstream}'])
  // From a contributor's fork, as `gh pr checkout` leaves it. In the common repository its tests would run with the secrets.
  if (!upstream && target.startsWith('refs/') && !target.startsWith('refs/heads/')) {
    throw new Error(
      'Это ветка чужого pull request, и менять её автор не разрешил: публиковать её некуда. Предложите правку в самом запросе.',
    )
  }
  if (!upstream && remote && remote !== '.' && !settings.has(`remote.${remote}.url`)) {
    // By itself git refuses where the names differ: the author's `main` is mostly another branch here.
    const push = target === `refs/heads/${branch}` ? 'git push' : 'git -c push.default=upstream push'
    throw new Error(
      `Ветка связана не с remote, а прямо с адресом, обычно с форком автора pull request. Выполните в терминале: ${push}`,
    )
  }
  // "." is this repository: the push would move another of its branches, and reach no server.
  if (!upstream || remote === '.') {
    const [gone, push] = [upstream ? '' : await goneUpstream(repo, branch), await firstPush(repo, branch, own)]
    const way = gone
      ? `Ветки ${gone} на сервере больше нет: её удалили или переименовали. Если переименовали, свяжите свою с новой: ` +
        `git branch -u ${remote}/ИМЯ. Если она нужна там снова: ${push}`
      : `Команда: ${push}`
    throw new Error(`Ветка ещё не связана с remote. Настройте upstream в терминале перед публикацией. ${way}`)
  }
  if (own && own !== remote) {
    throw new Error(
      `Ветка связана с ${upstream}, а публиковать её ваш Git настроен в ${own}. Выполните в терминале: git push`,
    )
  }
  if (!remote || /[\r\n\0]/.test(remote) || !target.startsWith('refs/heads/'))
    throw new Error('Проверьте upstream ветки')
  await runGit(repo, ['check-ref-format', target])
  const commit = await headOf(repo)
  // With nothing before the colon the push would delete the remote branch.
  if (!commit) throw new Error('В репозитории нет коммитов.')
  const mirror = `remote.${remote}.mirror`
  if (settings.has(mirror) && (await gitLineOrEmpty(repo, ['config', '--bool', '--get', mirror])) === 'true') {
    throw new Error('Публикация через mirror-remote отключена: выберите обычный upstream.')
  }
  const args = ['-c', 'credential.interactive=false', 'push', '--no-follow-tags', '--', remote, `${commit}:${target}`]
  return () =>
    runGitWithHooks(repo, args, { noPrompt: true }).catch(async (error: unknown) => {
      const [, why] = (error instanceof GitError && REJECTED.exec(error.stderr)) || []
      if (!why) throw error
      const isFetched = why === 'non-fast-forward'
      const isOwn = isFetched && target === `refs/heads/${branch}` && (await isRewritten(repo, branch))
      throw new Error(isOwn ? REWRITTEN : await howToJoin(repo, branch, isFetched))
    })
}
