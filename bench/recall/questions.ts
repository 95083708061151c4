/** What the user asks in August, and words of the one memory that answers it. */
export const QUESTIONS: readonly { asked: string; answer: string }[] = [
  // With the words of the memory.
  { asked: '我对什么过敏来着？', answer: '芒果' },
  { asked: '年糕现在只肯吃哪种罐头？', answer: '三文鱼' },
  { asked: '我的大提琴老师姓什么？', answer: '老师姓顾' },
  { asked: '阿拓的婚礼在哪个城市办？', answer: '在厦门办婚礼' },
  { asked: '新家的月租是多少？', answer: '四千八' },
  { asked: '外婆的玉镯那次丢了，最后在哪里找到的？', answer: '画具箱' },
  { asked: '小满考上了哪所大学？', answer: '中国海洋大学' },
  { asked: '《会走路的灯塔》什么时候出版？', answer: '2026年12月' },
  // With other words.
  { asked: '朋友给我点了杯杨枝甘露，我能喝吗？', answer: '芒果' },
  { asked: '家里那只胖橘为什么要节食？', answer: '十二斤' },
  { asked: '你知道送我什么礼物我会最高兴吗？', answer: '天文望远镜' },
  { asked: '我画久了手疼，大夫当时怎么交代的？', answer: '四十五分钟' },
  { asked: '为什么我一下水就紧张？', answer: '掉进过港口' },
  { asked: '我今天好难受，你还记得要怎么陪我吗？', answer: '先听他说完' },
  { asked: '我老爸的身体出过什么问题？', answer: '支架' },
  { asked: '我妈是做什么生意的？', answer: '海鲜干货店' },
  { asked: '明天体检要抽血，我有点慌。', answer: '怕针头' },
  { asked: '睡不着，你给我讲点什么吧。', answer: '灯塔看守人的故事' },
  { asked: '我的新书第一本打算给谁？', answer: '第一本样书送给欧丝翠' },
  // By date.
  { asked: '8月28日我要去哪里？', answer: '送小满去青岛' },
  { asked: '五月四号那天我跟你讲了什么？', answer: '抱着锅坐到天亮' },
  { asked: '10月18号我有什么安排？', answer: '当伴郎' },
  { asked: '清明节那天我们聊了什么？', answer: '扫墓' },
  // Corrected later.
  { asked: '我现在还喝咖啡吗？', answer: '只在早上喝一杯' },
  { asked: '我是星期几上琴课？', answer: '每周六上午' },
  { asked: '绘本的封面最后用了什么颜色？', answer: '夜里的蓝色' },
  // Beside a memory that looks alike.
  { asked: '小满对哪种药过敏？', answer: '青霉素' },
  { asked: '小满的生日是哪天？', answer: '9月20日' },
  { asked: '我的生日是哪天？', answer: '生日是6月1日' },
  { asked: '阿拓的未婚妻是做什么的？', answer: '牙医' },
];

/** What the model looks up, and words of the message that it should get. */
export const QUOTES: readonly { query: string; date?: string; conversation?: string; said: string }[] = [
  { query: '石花膏', said: '加蜂蜜，一碗下去就困了' },
  { query: '驯兽师', said: '失败的驯兽师' },
  { query: '消防车', said: '红色太像消防车' },
  { query: '跑调了十年', said: '终于有人愿意听一辈子' },
  { query: '土星', said: '小时候课本上看到' },
  { query: '肥皂味', said: '一股肥皂味' },
  { query: '讲道理', conversation: '吵了一架', said: '你先听，别讲道理' },
  { query: '手里有活', said: '手里有活的人饿不着' },
  { query: '年糕', date: '6月21日', said: '在衣柜里躲了两天' },
  { query: '柴油', said: '喝了一肚子柴油味的水' },
];
