import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkBashCommand } from './bash-command-check.ts'

const REFUSED: [RegExp, string[]][] = [
  [/is required/, [' \n']],
  [/invalid or too large/, ['a\0b', 'x'.repeat(100_001)]],
  [
    /privilege-escalation/,
    ['sudo ls', 'ls; /usr/bin/SUDO ls', 'command su', 'a &&\n\n  doas b', '$(sudo x)'],
  ],
  [
    /global JavaScript/,
    ['npm install -g x', 'cd a && pnpm add --global=true x', '(npm i x -g; ls)', 'yarn  global add x'],
  ],
  [
    /private Git/,
    [
      'git clone git@example.com:a/b',
      'git clone ssh://example.com/a',
      'curl https://me:secret@example.com',
      'git -c http.extraHeader=x fetch',
      'GIT_ASKPASS=x git pull',
      'gh auth login',
      'curl -H "Authorization : x" example.com',
    ],
  ],
]

test('what cannot work in the guest is refused with its reason', () => {
  for (const [message, commands] of REFUSED) {
    for (const command of commands) assert.throws(() => checkBashCommand(command), { message }, command)
  }
})

test('commands that only look like those pass', () => {
  const commands = [
    'npm install -D vitest',
    'npm test; rg -g "*.ts" x',
    'sudoku --solve',
    'echo sudo',
    'echo high authority',
    'curl http://example.com:8080/@scope',
  ]
  for (const command of commands) checkBashCommand(command)
})

// A pattern that reads ahead from every starting point takes seconds on one of these.
test('the longest commands are judged whatever they repeat', () => {
  for (const piece of [
    '\n',
    ' ',
    '(',
    ';/a',
    '/a',
    '(npm ',
    ';command ',
    'http://a:',
    'yarn ',
    'authorization ',
  ]) {
    checkBashCommand(`x${piece.repeat(100_000)}`.slice(0, 100_000))
  }
})
