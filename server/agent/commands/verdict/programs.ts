import { gitRunsOthers } from './git.ts';
import { each, NONE, type Program } from './program.ts';

/**
 * The programs that run without a question at "auto", and in which ways (see `Program`). A program that isn't here
 * is always asked about; with a text instead of a way, the user learns from it why.
 *
 * A program belongs here only if it can neither delete, nor run what somebody has written into a file or an
 * argument, nor change more than an ordinary file.
 */
export const PROGRAMS: Record<string, Program | string> = {
  ...each('echo true false : exit sleep seq basename dirname', { prints: true }),
  printf: { options: '', prints: true },
  ...each('test [', {
    options: '-f= -d= -e= -s= -r= -w= -x= -L= -z= -n= -eq= -ne= -gt= -ge= -lt= -le= -a -o',
  }),
  ...each(
    'ls dir cat tac head tail wc nl cut paste tr column fold fmt rev comm cmp md5sum sha1sum sha256sum cksum ' +
      'stat du df pwd whoami id groups uname uptime free pgrep which type whereis realpath readlink ' +
      'expr nproc arch lscpu lsblk cal od hexdump strings ping nslookup host sw_vers',
    {},
  ),
  // Neither follows the links in a folder.
  ...each('grep egrep fgrep', {
    options:
      '-r -n -i -l -c -v -w -x -o -h -H -s -q -E -F -P -A= -B= -C= -m= --color= --include= --exclude= --exclude-dir=',
    first: /^/,
    searches: true,
  }),
  diff: { options: '-u -q -s -w -b -B -i -y -U= --color=' },
  cd: { options: '', moves: 'home' },
  command: { options: '-v= -V=', operands: NONE },
  date: { options: '-u -R -I -d= --date= --iso-8601', operands: /^\+/ },
  env: { options: '', operands: NONE },
  // `ps e` would show the variables of this server, among them keys.
  ps: { options: '-A -a -e -f -l -w -x -u -p= -o= -C= --sort=', operands: /^[aflux]*w*$/ },
  hostname: { options: '-f -i -I -s', operands: NONE },
  uniq: { options: '-c -d -u -i -f= -s= -w=', operands: NONE },
  sort: { options: '-b -d -f -g -h -i -M -n -r -R -u -V -c -s -z -k= -t= -o>' },
  tree: { options: '-a -d -f -h -s -C -L= -I= -P= --dirsfirst --noreport' },
  file: { options: '-b -i' },
  rg: { options: '-i -n -l -c -w -v -F -e= -g= -t= -A= -B= -C= -m= --files --hidden --json', searches: true },
  sed: {
    options: '-n -E -r',
    first: /^(\d+|\$)?(,(\d+|\$))?p$/,
    otherwise: 'sed 可能改写文件或运行别的命令',
  },
  awk: {
    options: '-F=',
    first: /^\{ *print( *\$\w+([ ,]+\$\w+)*)? *\}$/,
    otherwise: '运行一段 awk 代码，无法确定它会做什么',
  },
  find: {
    options:
      '-name= -iname= -path= -ipath= -regex= -type= -size= -mtime= -mmin= -newer< -maxdepth= -mindepth= -user= ' +
      '-empty -prune -print -print0 -ls -not -o -a -or -and -xdev -H -L -P',
    otherwise: 'find 可能删除找到的文件，或对它们运行别的命令',
  },
  ip: { options: '', commands: each('a addr address r route', { options: '', operands: NONE }) },
  ifconfig: { options: '', operands: NONE },
  ss: { options: '-t -u -l -n -p -a -s -4 -6' },
  netstat: {},

  mkdir: { options: '-p -v', writes: 'empty' },
  touch: { options: '', writes: 'empty' },
  tee: { options: '-a', writes: 'all' },
  cp: { options: '-r -R -a -p -v -n', writes: 'copy', searches: true, otherwise: '复制可能覆盖已有的文件' },
  mv: { options: '-v -n', writes: 'move', otherwise: '移动可能覆盖已有的文件' },

  // Windows
  ...each('findstr', { searches: true }),
  ...each('tasklist systeminfo driverquery where', {}),
  ...each('ipconfig', { operands: /^\/all$/i }),
  ...each('notepad calc mspaint', { options: '' }),
  reg: { commands: { query: {} }, otherwise: '修改注册表' },

  // Development. Whatever runs a project's own scripts is asked about, since she can write these herself.
  git: {
    options: '-C< --no-pager --version',
    commands: {
      ...each('status ls-files rev-parse describe rev-list ls-tree merge-base count-objects', {}),
      ...each('log diff show shortlog', {
        options:
          '-n= -p -w -b -S= -G= -L= -U= -s --oneline --graph --all --stat --shortstat --numstat --name-only ' +
          '--name-status --cached --staged --since= --until= --after= --before= --author= --grep= --format= --pretty= ' +
          '--date= --decorate --follow --reverse --merges --no-merges --word-diff --diff-filter= --no-color',
      }),
      blame: { options: '-L= -w' },
      branch: { options: '-a -r -v --all --remotes --list --show-current', operands: NONE },
      tag: { options: '-l --list -n', operands: NONE },
      remote: { options: '-v', operands: NONE },
      config: { options: '-l --list --get= --get-all= --get-regexp= --global --local', operands: NONE },
      grep: { options: '-n -i -l -w -c -E -F -e=' },
      stash: { options: '', commands: { list: {}, show: { options: '-p --stat' } } },
      init: { options: '', operands: NONE },
    },
    runsOthers: gitRunsOthers,
    otherwise: '这个 git 操作可能丢掉改动、联网或运行别的程序',
  },
  // `python -v` would first run what is installed for the user.
  ...each('python python3', { options: '-V --version', operands: NONE, otherwise: '运行一段程序，无法确定它会做什么' }),
  ...each('node java javac ruby perl gcc g++ clang cmake ffmpeg', {
    options: '-v --version -version',
    operands: NONE,
    otherwise: '运行一段程序，无法确定它会做什么',
  }),
  npm: {
    options: '-v --version',
    commands: each('ls list view root', { options: '-g --global --all --json --depth=' }),
    otherwise: '安装软件包，或运行项目里的脚本',
  },
  // Its settings may name a computer that is reached by ssh, whose settings name a program.
  docker: '改变容器，或连接别的电脑',

  ...each('rm rmdir unlink shred truncate del erase rd', '删除文件'),
  ...each('dd mkfs fdisk parted wipefs diskpart format mkswap', '格式化或改写磁盘'),
  ...each('shutdown reboot halt poweroff logoff init', '关机、重启或注销'),
  ...each('sudo su doas pkexec runas', '用更高的权限运行'),
  ...each('chmod chown chgrp setfacl icacls takeown cacls attrib', '改变文件的权限'),
  ...each('kill pkill killall taskkill', '结束正在运行的程序'),
  ...each('crontab at batch systemctl launchctl service schtasks sc', '改变会自己启动的程序'),
  ...each('sh bash zsh dash ksh fish cmd powershell pwsh eval source . exec', '运行另一段命令，无法确定它会做什么'),
  ...each('xargs parallel nohup time timeout nice watch busybox wsl ssh', '运行另一个程序，无法确定它会做什么'),
  ...each(
    'make pnpm yarn npx pytest gradle mvn go cargo rustc deno bun php dotnet mshta rundll32 wscript cscript',
    '运行一个脚本，无法确定它会做什么',
  ),
  ...each('curl wget nc ncat telnet ftp scp rsync bitsadmin certutil', '访问网络，也可能访问本机的服务'),
  ...each('pip pip3 apt apt-get dnf yum pacman brew snap winget choco scoop msiexec', '安装或卸载软件'),
  ...each('if for while until case function export alias set trap unset', '是一段脚本，无法确定它会做什么'),
  ...each('regedit regsvr32', '修改注册表'),
  ...each('open xdg-open start explorer', '打开别的程序'),
  ...each('vssadmin wbadmin bcdedit wmic net netsh', '改变系统设置'),
};
