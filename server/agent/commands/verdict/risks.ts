import { each } from './program.ts';

/** Why the user is asked about well-known programs, on all systems, and about cmdlets. Names in small letters. */
export const RISKS: Record<string, string> = {
  git: 'git 会照所在文件夹里的设置运行别的程序',
  ...each('npm npx pnpm yarn bun bunx uv uvx', '安装软件包，或运行项目里的脚本'),
  ...each(
    'node python python3 py java ruby perl deno php osascript gcc g++ clang ffmpeg',
    '运行一段程序，无法确定它会做什么',
  ),
  ...each('make cmake pytest gradle mvn go cargo rustc dotnet mshta rundll32', '运行一个脚本，无法确定它会做什么'),
  ...each('docker podman kubectl', '改变容器，或连接别的电脑'),
  ...each('ps top htop', '会看到别的程序启动时的参数，里面可能有密钥'),
  ...each('get-clipboard pbpaste', '会看到剪贴板里的内容，里面可能有密码'),
  screencapture: '会拍下屏幕，上面可能有隐私',
  ...each('security defaults', '会看到或改变钥匙串或别的程序的设置，里面可能有密码'),
  ...each('env printenv', '会列出环境变量，里面可能有密钥'),
  history: '会看到以前输入的命令，里面可能有密码',

  ...each('rm rmdir unlink shred truncate del erase rd clear-content clear-recyclebin', '删除文件'),
  ...each('tar zip unzip gzip gunzip 7z 7za unrar xz expand-archive', '打包或解压，可能覆盖文件或运行别的程序'),
  ...each('pandoc soffice', '把文件转成另一种格式，可能覆盖文件或运行别的程序'),
  ...each('ln', '建立链接，以后写到那里的内容可能落在别处'),
  ...each('dd mkfs fdisk parted wipefs diskpart format mkswap format-volume clear-disk', '格式化或改写磁盘'),
  ...each('shutdown reboot halt poweroff logoff init stop-computer restart-computer', '关机、重启或注销'),
  ...each('sudo su doas pkexec runas', '用更高的权限运行'),
  ...each('chmod chown chgrp setfacl icacls takeown cacls attrib set-acl set-executionpolicy', '改变权限'),
  ...each('kill pkill killall taskkill stop-process stop-service', '结束正在运行的程序'),
  ...each(
    'crontab at batch systemctl launchctl service schtasks sc new-service set-service register-scheduledtask',
    '改变会自己启动的程序',
  ),
  ...each(
    'sh bash zsh dash ksh fish cmd powershell pwsh eval source . exec invoke-expression invoke-command ' +
      'start-job import-module',
    '运行另一段命令，无法确定它会做什么',
  ),
  ...each('xargs parallel nohup time timeout nice watch busybox wsl ssh', '运行另一个程序，无法确定它会做什么'),
  ...each(
    'curl wget nc ncat telnet ftp scp rsync bitsadmin certutil invoke-webrequest invoke-restmethod',
    '访问网络，也可能访问本机的服务',
  ),
  ...each('pip pip3 apt apt-get dnf yum pacman brew snap winget choco scoop msiexec', '安装或卸载软件'),
  ...each('if for while until case function export alias set trap unset', '是一段脚本，无法确定它会做什么'),
  ...each('reg regedit regsvr32 set-itemproperty new-itemproperty remove-itemproperty', '查看或修改注册表'),
  ...each('open xdg-open start explorer notepad start-process invoke-item', '打开别的程序'),
  ...each('vssadmin wbadmin bcdedit wmic net netsh', '改变系统设置'),
  // These two load the module that has the command, and so run it.
  ...each('get-command get-help', '可能运行装在用户目录里的模块'),
};
