/** What the user has done so far. */
export interface AchievementContext {
  convCount: number;
  msgCount: number;
  /** Whether there is a message between midnight and three o'clock. */
  talkedInDeepNight: boolean;
  keepsakeCount: number;
  diaryCount: number;
  /** Plug-ins that are switched on. */
  modCount: number;
  /** Achievements that are unlocked. */
  unlockedCount: number;
}

interface AchievementDefinition {
  id: string;
  title: string;
  /** What the user has to do for it. */
  desc: string;
  icon: string;
  /** A sign that the style sheet draws in place of `icon`. */
  glyph: string;
  /** Whether a plug-in unlocks the achievement when something happens. */
  special?: true;
  /** Whether the plug-in may add a note to the achievement. */
  memorial?: true;
  check?(done: AchievementContext): boolean;
}

const event = { special: true, memorial: true } as const;

export const DEFS: readonly AchievementDefinition[] = [
  { id: 'lantern_day', title: '晴灯之日', desc: '陪欧丝翠度过 10 月 17 日', icon: '🎂', glyph: 'cake', ...event },
  {
    id: 'lantern_remembered',
    title: '记得的人',
    desc: '在她生日这天，第一句话就是「当然记得」',
    icon: '💛',
    glyph: 'heart',
    ...event,
  },
  { id: 'lantern_makeup', title: '亡羊补牢', desc: '忘了生日，但认真补上了祝福', icon: '🌙', glyph: 'moon', ...event },
  {
    id: 'lantern_together',
    title: '今天的特别之处',
    desc: '答应陪她一起买材料、做生日蛋糕',
    icon: '🎀',
    glyph: 'ribbon',
    ...event,
  },
  {
    id: 'first_words',
    title: '初次相遇',
    desc: '开始第一段对话',
    icon: '💬',
    glyph: 'chat',
    check: ({ convCount }) => convCount >= 1,
  },
  {
    id: 'diary_keeper',
    title: '旅行日记',
    desc: '记下 5 条日记',
    icon: '📖',
    glyph: 'diary',
    check: ({ diaryCount }) => diaryCount >= 5,
  },
  {
    id: 'ten_journeys',
    title: '旅途同行',
    desc: '拥有 10 段对话',
    icon: '🧭',
    glyph: 'compass',
    check: ({ convCount }) => convCount >= 10,
  },
  {
    id: 'stargazer',
    title: '收集晴灯',
    desc: '解锁 5 个成就',
    icon: '✨',
    glyph: 'star4',
    check: ({ unlockedCount }) => unlockedCount >= 5,
  },
  {
    id: 'long_journey',
    title: '漫长的旅途',
    desc: '交换 1000 条消息',
    icon: '🗺\uFE0F',
    glyph: 'map',
    check: ({ msgCount }) => msgCount >= 1000,
  },
  {
    id: 'midnight_talk',
    title: '深夜谈心室',
    desc: '在 00:00–03:00 之间聊过天',
    icon: '🌌',
    glyph: 'night',
    check: ({ talkedInDeepNight }) => talkedInDeepNight,
  },
  {
    id: 'library_regular',
    title: '书斋常客',
    desc: '收藏 20 条语笺',
    icon: '🔖',
    glyph: 'bookmark',
    check: ({ keepsakeCount }) => keepsakeCount >= 20,
  },
  {
    id: 'worlds_end',
    title: '世界尽头',
    desc: '写下 30 篇旅行日记',
    icon: '📚',
    glyph: 'books',
    check: ({ diaryCount }) => diaryCount >= 30,
  },
  {
    id: 'seven_selves',
    title: '七个自己',
    desc: '同时启用 7 个插件',
    icon: '🧩',
    glyph: 'puzzle',
    check: ({ modCount }) => modCount >= 7,
  },
  {
    id: 'witch_heir',
    title: '霁岚行者的继承者',
    desc: '解锁其余全部成就',
    icon: '👑',
    glyph: 'crown',
    check: ({ unlockedCount }) => unlockedCount >= DEFS.length - 1,
  },
];
