const COMMON = [
  /^[^\s@]+@[^\s:].*[$#>%]\s*$/, // user@host
  /^[~/].*[$#%]\s*$/, // a path
]

export const POSIX_PROMPTS = [
  ...COMMON,
  /^.*\s%\s*$/, // zsh: "dir %"
  /^bash-\d+\.\d+\$\s*$/, // bash without start-up files
  /^.*\s\$\s*$/, // bash: "dir $"
]

export const WINDOWS_PROMPTS = [
  /^PS\s.*>\s*$/i, // PowerShell
  /^[A-Za-z]:\\.*>\s*$/, // cmd.exe
  ...COMMON,
]
