import { Refused } from '../http.ts';

/** What happened and what can be done about it, by the system's error code. */
const REASONS: Record<string, string> = {
  ENOENT: '没有找到。可以先列出上一级文件夹，看看真正的名字',
  ENOTDIR: '路径的中间或末尾是文件，不是文件夹',
  EEXIST: '刚刚出现了同名的文件，没有覆盖它。可以先读一读它，或换一个名字',
  EACCES: '没有权限，或者文件是只读的。可以换一个位置，或请用户自己处理',
  EPERM: '系统不允许。文件可能正被别的程序使用，或者这个文件夹要用户先在系统设置里允许访问',
  EBUSY: '文件正被别的程序使用。请让用户关掉那个程序再试',
  EROFS: '这个磁盘只能读，不能写。请换一个位置',
  ENOSPC: '磁盘空间不足，没有写入。请让用户腾出一些空间再试',
  EDQUOT: '磁盘空间不足，没有写入。请让用户腾出一些空间再试',
  ENAMETOOLONG: '名字太长了。请换一个短一些的',
  ETIMEDOUT:
    '一直没有回应，这一步可能没有做完。它也许在断开的网络磁盘或还没下载的网盘里，也许系统正在问用户是否允许访问。请让用户看一看，再试一次',
  // Macs say so in a number that Node has no name for.
  'Unknown system error -11':
    '只在 iCloud 里，还没有下载到这台电脑。请用户在「访达」里点它旁边的云朵图标，下载好了再试',
  EMFILE: '这台电脑上打开的文件太多了。请让用户关掉一些程序再试',
  EAGAIN: '这台电脑上运行的程序太多了。请让用户关掉一些再试',
  ELOOP: '链接绕成了圈，或刚刚被换掉。请直接写出真正的位置',
};

/** Turns an error of the file system into a refusal that the persona can act on. */
export async function explained<T>(path: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    const { code, errno } = error as NodeJS.ErrnoException;
    if (!code || errno === undefined) throw error;
    throw new Refused(409, code, `${path}：${REASONS[code] ?? `没有成功，系统报告的原因是 ${code}`}。`);
  }
}
