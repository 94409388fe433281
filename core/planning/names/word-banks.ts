/** Words that make up names, by genre and by what is to be named. A name is one word of each list, put side by side. */

export type NameGenre = "xuanhuan" | "dushi" | "xihuan";

export interface NameCategory {
  id: string;
  label: string;
  /** Family names or the first halves of a name, then given names or the second halves. */
  first: readonly string[];
  second: readonly string[];
}

interface NameBank {
  label: string;
  categories: readonly NameCategory[];
}

const words = (list: string): string[] => list.trim().split(/\s+/);

/** In the order in which they are offered. */
export const NAME_WORD_BANKS: Readonly<Record<NameGenre, NameBank>> = {
  xuanhuan: {
    label: "玄幻 / 仙侠",
    categories: [
      {
        id: "person",
        label: "人名",
        first: words(`
          顾 陆 楚 沈 萧 叶 林 苏 秦 白 谢 裴 江 云 洛 墨 宁 季 温 晏
          姜 燕 凌 霍 薛 柳 韩 纪 祁 卫 慕容 上官 司徒 南宫 独孤 欧阳 诸葛 令狐 百里 闻人`),
        second: words(`
          孤鸿 惊澜 长歌 听雪 问舟 怀瑾 照夜 停云 见山 归远 寒川 青崖 无咎 玄度 扶摇 令仪 知微 晚照 疏影 折枝
          临渊 千山 不语 南枝 见微 敬之 子虚 承影 流萤 霜序 观澜 望舒 长庚 既明 云起 未央 拾遗 清和 守拙 若水
          逐光 断鸿 枕书 藏锋 沧溟 重光 鹤归 星阑 惟一 朝歌 忘机`),
      },
      {
        id: "place",
        label: "地名",
        first: words(`
          苍 玄 青 赤 幽 寒 落霞 断魂 归墟 天衡 沧澜 琅琊 不周 云梦 千嶂 黑水 白鹿 九曲 望月 孤鹰
          太虚 雷泽 枯荣 焚天 冰魄 紫霄 碧落 黄泉 长生 镇魔 听涛 藏龙 伏虎 鹿鸣 葬剑 流沙 浮屠 万仞 星陨 无回`),
        second: words(`
          州 域 境 山 岭 峰 谷 渊 泽 海 原 城 关 渡 洲 岛 崖 涧 林 荒
          秘境 古道 雪原 绝壁 剑冢 海眼 台 坪 洞天 福地 古城 河 峡 坞 塔 泉 湖 野 窟 天堑`),
      },
      {
        id: "gongfa",
        label: "功法",
        first: words(`
          太玄 九霄 大荒 紫府 青帝 混元 两仪 沧海 焚心 归一 无相 逆命 长春 玄冥 大日 月华 星河 庚金 太乙 不动
          枯木 抱朴 万剑 碎虚 吞海 御风 惊雷 千机 忘情 养吾 浩然 周天 玄牝 寂灭 轮回 斩念 山河 藏锋 化龙 听潮`),
        second: words(`
          诀 经 典 功 法 录 篇 章 剑诀 心法 掌 拳 指 步 身法 刀法 枪法 剑典 真解 真经
          心经 秘录 残卷 九式 七绝 三叠 十二转 炼体诀 炼神篇 养气术 御剑术 遁法 印 咒 观想图 呼吸法 锻骨篇 封脉手 剑阵 阵图`),
      },
      {
        id: "faqi",
        label: "法器",
        first: words(`
          青铜 玄铁 寒冰 赤霄 乌金 白骨 紫电 流火 墨玉 秋水 沉星 断浪 引魂 镇岳 照胆 惊鸿 斩龙 碧血 无锋 听风
          渡厄 摄魂 锁妖 定海 焚香 九幽 太阿 霜寒 落日 纯钧 龙鳞 雷纹 琉璃 千丝 万象 沧浪 啼血 封魔 藏月 补天`),
        second: words(`
          剑 刀 枪 戟 弓 鼎 炉 钟 塔 镜 印 幡 尺 扇 伞 琴 笛 铃 珠 环
          镯 佩 葫芦 玉简 令 梭 舟 灯 鞭 锁 针 盘 斧 锤 盾 甲 绫 笔 砚 棋盘`),
      },
      {
        id: "zongmen",
        label: "宗门",
        first: words(`
          天玄 太一 青云 玄天 流云 凌霄 紫阳 北斗 归元 御剑 丹霞 万兽 灵虚 苍梧 落星 碧游 寒山 听松 血河 无极
          百草 千机 金阙 玉清 长生 沧浪 照影 问道 悬空 梅花 神农 铸剑 星罗 幽冥 白鹤 赤焰 玄武 云隐 断水 飞仙`),
        second: words(`
          宗 门 派 阁 宫 殿 谷 山庄 楼 院 观 寺 教 盟 会 堂 府 坊 洞 岛
          书院 剑派 圣地 道统 别院 药庐 剑庐 仙门 道场 禅院 水榭 崖 峰 台 城 世家 古族 学宫 塔 斋`),
      },
    ],
  },
  dushi: {
    label: "都市 / 现实",
    categories: [
      {
        id: "person",
        label: "人名",
        first: words(`
          王 李 张 刘 陈 杨 赵 黄 周 吴 徐 孙 胡 朱 高 林 何 郭 马 罗
          梁 宋 郑 谢 韩 唐 冯 于 董 程 曹 袁 邓 许 傅 沈 曾 彭 吕 苏`),
        second: words(`
          伟 强 磊 军 洋 勇 杰 涛 明 超 敏 静 丽 艳 娜 芳 霞 燕 玲 婷
          建国 志远 晓东 文博 子轩 浩然 俊杰 思远 明哲 嘉树 一鸣 正阳 立新 国栋 学文 承志 启明 家豪 景行 书航
          雨桐 思琪 诗涵 佳怡 晓雯 梦瑶 欣然 若曦 静姝 秋月 玉兰 春梅 可欣 语嫣 慧敏 安然 念慈 冬梅 美玲 向晚 知夏 以宁`),
      },
      {
        id: "place",
        label: "地名",
        first: words(`
          滨 临 望 和平 建设 解放 幸福 朝阳 东风 光明 梧桐 银杏 青石 柳林 桃园 石桥 白塔 红旗 前进 文化
          春晖 锦绣 金沙 玉泉 松江 云溪 南湖 北苑 西关 东门 新华 胜利 永安 长宁 清河 沙井 凤凰 龙泉 荷塘 枫林`),
        second: words(`
          区 镇 街 路 巷 里 弄 村 桥 湾 坡 港 大道 小区 新村 家属院 花园 公寓 广场 步行街
          菜市场 码头 老街 胡同 科技园 大学城 工业区 开发区 客运站 地铁站 夜市 城中村 商圈 批发城 体育馆 医院 中学 小学 公园 水库`),
      },
      {
        id: "company",
        label: "公司",
        first: words(`
          华 中天 天宇 恒信 盛世 远航 博雅 鼎峰 嘉禾 星辰 万联 同创 金石 蓝海 启点 新程 瑞和 宏图 汇智 长风
          正泽 云帆 麦田 青橙 极光 一诺 众合 海岳 百川 安泰 领越 川流 木棉 九鼎 明德 优品 北辰 易行 拓野 光合`),
        second: words(`
          集团 控股 实业 科技 传媒 地产 资本 投资 物流 贸易 食品 医药 建设 能源 文化 影业 网络 软件 电子 汽车
          酒店 餐饮 服饰 家居 教育 咨询 广告 律所 事务所 工作室 证券 保险 银行 航空 出版社 制造 材料 生物 游戏 农业`),
      },
    ],
  },
  xihuan: {
    label: "西幻 / 奇幻",
    categories: [
      {
        id: "person",
        label: "人名",
        first: words(`
          史密斯 布莱克 怀特 格林 格雷 霍克 斯通 伍德 费舍尔 卡特 梅森 亨特 阿什 福克斯 沃尔夫 里德 莫顿 克莱 韦伯 兰开斯特
          蒙塔古 奥康纳 麦克雷 范布伦 洛克哈特 埃弗里 索恩 文特 黑尔 德雷克 温特 萨默斯 贝克特 罗兰德 科尔文 巴伦 韦恩 坎贝尔 阿尔瓦 赫尔曼`),
        second: words(`
          亚瑟 兰斯 雷恩 艾伦 凯尔 罗兰 西蒙 奥托 卢卡斯 马库斯 塞拉斯 埃德温 伊恩 尼尔 达里安 费恩 格雷戈 哈罗德 雨果 朱利安
          莱昂 诺亚 奥斯卡 昆廷 雷蒙 托马斯 维克多 威廉 艾琳 贝拉 克拉拉 黛西 伊芙 菲奥娜 格蕾丝 海伦 艾薇 琼 莉莉丝 玛格丽特
          诺拉 奥莉薇 罗莎 赛琳娜 苔丝 薇拉 温蒂 佐伊`),
      },
      {
        id: "place",
        label: "地名",
        first: words(`
          风暴 银月 雷霆 黑石 白港 灰岩 霜狼 赤叶 龙脊 鹰巢 迷雾 晨星 暮光 冬泉 铁炉 渡鸦 荆棘 金穗 苦泪 低语
          长夜 落日 红枫 狮心 枯骨 碎盾 王冠 旧神 盐风 鲸歌 翡翠 燃灰 寒鸦 橡木 蜂蜜 断桥 哀嚎 琥珀 三河 独角`),
        second: words(`
          堡 城 港 镇 村 要塞 隘口 森林 沼泽 荒原 山脉 峡谷 高地 群岛 海峡 河谷 平原 修道院 矿坑 废墟
          王国 公国 边境 哨塔 磨坊 酒馆 集市 大教堂 墓园 神殿 湖 湾 海岸 丘陵 冰川 地下城 庄园 学院 斗技场 灯塔`),
      },
      {
        id: "weapon",
        label: "武器",
        first: words(`
          圣光 暗影 烈焰 寒霜 雷鸣 龙牙 月神 血誓 破晓 永夜 亡者 国王 女巫 矮人 精灵 巨人 海妖 审判 荣耀 复仇
          寂静 狂怒 誓约 流亡 守墓人 处刑者 先知 狮鹫 独眼 铁匠 群星 世界树 深渊 黄昏 白银 黑曜石 猎魔人 弑神 忏悔 末裔`),
        second: words(`
          之剑 之刃 之刀 之矛 之枪 之弓 之斧 之锤 之杖 之盾 长剑 巨剑 短剑 匕首 战斧 战锤 权杖 法杖 长弓 十字弩
          镰刀 细剑 弯刀 双刃 连枷 标枪 手套 指环 护符 圣典 魔典 号角 铠甲 头盔 披风 冠冕 项链 提灯 锁链 火枪`),
      },
      {
        id: "faction",
        label: "组织",
        first: words(`
          白银 黄金 青铜 黑鸦 红龙 灰袍 破晓 暮色 圣光 铁血 荆棘 玫瑰 渡鸦 银狐 无面 断剑 蓝焰 晨星 深海 高塔
          秘银 苍狼 狮鹫 蛇牙 烛火 末日 誓约 自由 王冠 三叶草 白塔 夜莺 石匠 金雀花 血月 守望 流亡 琥珀 寒铁 天秤`),
        second: words(`
          骑士团 兄弟会 商会 教团 公会 议会 佣兵团 舰队 学派 修会 姐妹会 同盟 王庭 军团 猎团 行会 马戏团 密社 家族 审判庭
          法师塔 银行 剧团 书院 守夜人 近卫军 游侠 巡林者 黑市 圣殿 结社 拓荒队 探险队 远征军 氏族 部落 卫队 情报网 歌者 炼金会`),
      },
    ],
  },
};

/** The first of them whose word a genre text holds decides. */
export const NAME_GENRE_KEYWORDS: readonly (readonly [NameGenre, readonly string[]])[] = [
  ["xuanhuan", ["玄幻", "仙侠", "修真", "修仙", "东方", "洪荒", "武侠", "高武"]],
  ["dushi", ["都市", "现实", "职场", "现代", "商战", "娱乐", "重生", "系统"]],
  ["xihuan", ["西幻", "奇幻", "魔法", "剑与魔法", "中世纪", "dnd", "克苏鲁", "蒸汽"]],
];
